import { addRoundDoneHook } from '../turns/send.ts';
import { mountGoalBar } from './goal-bar.ts';
import { onRoundDone } from './goal-rounds.ts';
import { refreshGoal } from './goal-state.ts';

export { parseGoalVerdict } from '#contracts/goal-verdict';
export { buildContinuePrompt, goalContinueLabel } from './goal-texts.ts';
export { onRoundDone, refreshGoal };

/** Shows the session's goal above the conversation, and keeps the session working on it. */
export function initGoal(): void {
  mountGoalBar();
  window.addEventListener('davudov:session-changed', () => void refreshGoal());
  addRoundDoneHook(onRoundDone);
  void refreshGoal();
}
