import { $, TURN_ACTION, type TurnAction } from '../messages/index.ts';
import { attachJob } from '../turns/chat-job.ts';
import { sendAgain } from '../turns/composer.ts';
import { RunView } from '../turns/run-view.ts';

/** Does what the buttons under an ended turn ask for. */
export function bindTurnActions(): void {
  $('msgs')?.addEventListener(TURN_ACTION, (event) => {
    const action = (event as CustomEvent<TurnAction>).detail;
    if ('sending' in action) {
      sendAgain(action.sending, action.instead);
      return;
    }
    if (!(action.view instanceof RunView)) return;
    action.view.reopen();
    attachJob(action.view);
  });
}
