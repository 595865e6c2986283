import { onQueueChange } from '../queue/queue.ts';
import { beforeRound } from '../turns/composer.ts';
import { addRoundDoneHook } from '../turns/send.ts';
import { mountGoalBar } from './goal-bar.ts';
import { onRoundDone } from './goal-rounds.ts';
import { letOthersGoOn, refreshGoal, renewRound } from './goal-state.ts';

export { parseGoalVerdict } from '#contracts/goal-verdict';
export { resumeRounds } from './goal-state.ts';
export { buildContinuePrompt, goalContinueLabel } from './goal-texts.ts';
export { onRoundDone, refreshGoal };

/** Shows the session's goal above the conversation, and keeps the session working on it. */
export function initGoal(): void {
  mountGoalBar();
  window.addEventListener('davudov:session-changed', () => void refreshGoal());
  addRoundDoneHook(onRoundDone);
  beforeRound(renewRound);
  onQueueChange(() => setTimeout(letOthersGoOn)); // when a turn ends, it isn't settled yet whether another follows
  void refreshGoal();
}
