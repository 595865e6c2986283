/*
 * Hears the turn buttons' event on the message list and takes one of two ways: with `sending` a
 * turn is sent, without it the bubble's known view is reopened and then attached to its job.
 */
import { $, bubbleOf, TURN_ACTION, type TurnAction } from '../messages/index.ts';
import { attachJob } from '../turns/chat-job.ts';
import { sendAgain } from '../turns/composer.ts';
import { viewOf } from '../turns/run-view.ts';

/** Does what the buttons under an ended turn ask for. */
export function bindTurnActions(): void {
  $('msgs')?.addEventListener(TURN_ACTION, (event) => {
    const { kind, sending } = (event as CustomEvent<TurnAction>).detail;
    const bubble = bubbleOf(event.target);
    // `continue` goes without its bubble; other kinds pass it along.
    if (sending) return void sendAgain(sending, kind === 'continue' ? undefined : bubble);
    const view = bubble && viewOf(bubble);
    if (!view) return;
    view.reopen();
    void attachJob(view);
  });
}
