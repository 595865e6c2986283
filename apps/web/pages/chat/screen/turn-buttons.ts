import { $ } from '../messages/index.ts';
import { sendAgain, sendText } from '../turns/chat-composer.ts';
import { attachJob } from '../turns/chat-job.ts';
import type { RunView } from '../turns/chat-run.ts';
import { jobViews } from '../turns/chat-state.ts';
import { TURN_ACTION, type TurnAction } from '../turns/run-outcome.ts';

/** Does what the buttons under an ended turn ask for. */
export function bindTurnActions(): void {
  $('msgs')?.addEventListener(TURN_ACTION, (event) => {
    const action = (event as CustomEvent<TurnAction>).detail;
    if (action.do === 'send') sendText(action.text);
    else if (action.do === 'reattach') takeUpAgain(action.view);
    else sendAgain(action);
  });
}

/** A new bubble takes the broken one's place. A turn that never reached the gateway is sent again. */
function takeUpAgain(view: RunView): void {
  if (!view.jobId) {
    sendAgain({ do: 'retry' });
    return;
  }
  view.bubble.remove();
  jobViews.delete(view.jobId);
  attachJob(view.jobId);
}
