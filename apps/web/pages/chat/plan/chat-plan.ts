/** Planning first: the session's switch, and the card on which a plan is approved. */
export {
  applyPlanAction,
  cancelPlan,
  editPlan,
  markAllPlanExecuted,
  markPlanExecuted,
  mountPlanCard,
  onPlanWithdrawn,
  PLAN_STATES,
  planTextOf,
  setPlanExecutor,
  togglePlanFold,
} from '../messages/plan/plan-card.ts';
export {
  initPlanSwitch,
  migratePlanFlag,
  PLAN_KEY_PREFIX,
  PLAN_PLACEHOLDER,
  PLAN_SEND_LABEL,
  planEnabled,
  planKey,
  switchPlan,
  syncPlanComposer,
  writePlanFlag,
} from './plan-switch.ts';

/** What the conversation shows for every plan that is carried out; the plan itself goes to the model alone. */
export const PLAN_EXEC_TEXT = '按上面的计划执行';
