import { html, nothing, type TemplateResult } from 'lit';
import { guard } from 'lit/directives/guard.js';
import { type Bubble, bubbles, change } from '../bubble.ts';
import { $ } from '../conversation.ts';
import { md } from '../markdown/render.ts';
import type { Plan, PlanState } from './plan.ts';

type PlanAction = 'run' | 'edit' | 'cancel' | 'toggle';

export const PLAN_STATES: Record<PlanState, string> = {
  fresh: '待确认 · 未执行',
  replay: '历史计划 · 未执行',
  executed: '已按计划执行',
  cancelled: '已取消 · 未执行',
};

const FOOT: Record<PlanState, string> = {
  fresh: '点「按此执行」我才动手；「改一改」会把计划放回输入框再发一次（仍是出计划）。',
  replay: '这是历史里的计划；点「按此执行」会新开一轮，按它来做。',
  executed: '执行过程在上面的新一轮里；「查看计划」可以再打开这份计划。',
  cancelled: '已取消（只在本次页面生效）；要再做请重新描述任务，或点「改一改」改这份计划。',
};
const FOOT_EDITED = '已放回输入框：改完再发，仍是「出计划」（不会直接动手）。';

type PlanExecutor = (plan: string, card: Bubble) => unknown;
let executor: PlanExecutor | undefined;

/** Says what carries out a plan: sending is no matter of the cards. */
export function setPlanExecutor(run: PlanExecutor | undefined): void {
  executor = typeof run === 'function' ? run : undefined;
}

let withdraw = (_plan: string) => {};

/** Says what takes a plan back whose execution still waits for its turn. */
export function onPlanWithdrawn(act: (plan: string) => void): void {
  withdraw = act;
}

let planFirst = () => {};

/** Says what makes the next message ask for a plan again. */
export function onPlanEdit(act: () => void): void {
  planFirst = act;
}

/** Shows an answer as a plan to be approved. */
export function mountPlanCard(bubble: Bubble, text: string, replay = false): void {
  const state = replay ? 'replay' : 'fresh';
  change(bubble, { plan: { text, state, foot: FOOT[state], open: true } });
}

export function planTextOf({ plan }: Bubble): string {
  return plan?.text ?? '';
}

function changePlan(bubble: Bubble, changes: Partial<Plan>): true {
  change(bubble, { plan: { ...bubble.plan!, ...changes } });
  return true;
}

/** Folds a plan that is being carried out. One that was settled before stays as it is. */
export function markPlanExecuted(bubble: Bubble): boolean {
  const state = bubble.plan?.state;
  const waits = state === 'fresh' || state === 'replay';
  return waits && changePlan(bubble, { state: 'executed', foot: FOOT.executed, open: false });
}

/** Folds every plan that still waits, and gives how many: what runs now may be any of them. */
export function markAllPlanExecuted(): number {
  return bubbles.filter(markPlanExecuted).length;
}

export function cancelPlan(bubble: Bubble): boolean {
  const state = bubble.plan?.state;
  if (!state || state === 'executed') return false;
  withdraw(planTextOf(bubble).trim());
  return changePlan(bubble, { state: 'cancelled', foot: FOOT.cancelled });
}

/** Puts the plan into the composer, in place of what stands there. */
export function editPlan(bubble: Bubble): boolean {
  const text = planTextOf(bubble).trim();
  const input = $('input') as HTMLTextAreaElement | null;
  if (!text || !input) return false;
  input.value = text;
  input.focus();
  withdraw(text);
  planFirst(); // as the card promises, whatever the switch was set to meanwhile
  return changePlan(bubble, { foot: FOOT_EDITED });
}

export function togglePlanFold(bubble: Bubble): boolean {
  const { plan } = bubble;
  return plan !== undefined && changePlan(bubble, { open: !plan.open });
}

function runPlan(bubble: Bubble): boolean {
  const text = planTextOf(bubble).trim();
  if (!text || !executor || bubble.plan?.state === 'cancelled') return false;
  executor(text, bubble);
  return true;
}

/** Does what a card's button asks for; false when that cannot be. */
export function applyPlanAction(action: PlanAction, bubble: Bubble): boolean {
  const actions = { run: runPlan, edit: editPlan, cancel: cancelPlan, toggle: togglePlanFold };
  return Object.hasOwn(actions, action) && actions[action](bubble);
}

export function planCardHtml(bubble: Bubble): TemplateResult | typeof nothing {
  if (!bubble.plan) return nothing;
  const { text, state, foot, open } = bubble.plan;
  const button = (action: PlanAction, label: string, look = '') =>
    html`<button type="button" class="small ${look}" @click=${() => applyPlanAction(action, bubble)}>${label}</button>`;
  return html`<section class="plan-card" role="group" aria-label="执行计划" data-plan-state=${state}>
    <header>
      <span aria-hidden="true">▤</span><b>执行计划</b>
      <span class="tag ${state === 'fresh' ? 'warn' : ''}">${PLAN_STATES[state]}</span>
    </header>
    ${
      state === 'executed'
        ? html`<div class="plan-fold">
          <span>已按计划执行</span>
          <button type="button" class="small quiet" aria-expanded=${open} @click=${() => togglePlanFold(bubble)}>
            ${open ? '收起计划' : '查看计划'}
          </button>
        </div>`
        : nothing
    }
    <div class="plan-body" ?hidden=${!open}>${guard([text], () => md(text))}</div>
    <div class="plan-actions" ?hidden=${state === 'executed'}>
      ${state === 'cancelled' ? nothing : button('run', '按此执行', state === 'fresh' ? 'primary' : '')}
      ${state === 'replay' ? nothing : button('edit', '改一改')}
      ${state === 'fresh' ? button('cancel', '取消', 'quiet') : nothing}
    </div>
    <p class="hint">${foot}</p>
  </section>`;
}
