/** What the model says at the end of a goal's round. Pages and the agent's turns read it by the same rules. */
export {
  parseGoalVerdict,
  VERDICT_MARK_CLOSE,
  VERDICT_MARK_OPEN,
  VERDICT_PREFIX,
  verdictInstruction,
} from '#contracts/goal-verdict';
