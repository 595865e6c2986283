import { tellShell } from '#kit';
import { S } from '../chat-state.ts';
import { refocus } from '../controls/refocus.ts';
import { $ } from '../messages/index.ts';
import { renderQueue } from '../queue/queue.ts';

const LOOK = {
  idle: { hint: 'Enter 发送 · Shift+Enter 换行', send: '发送（Enter）' },
  busy: {
    hint: '执行中 · Enter 会把这条加入队列（Shift+Enter 换行）',
    send: '加入待发送队列（当前任务结束后自动发送）',
  },
};

/** A turn runs or is followed. `text` names it to the frame page, where a send begins it. */
export function enterBusy(text?: string): void {
  S.busy = true;
  tellShell({ type: 'davudov:busy', busy: true, ...(text === undefined ? {} : { text }) }, location.origin);
  setComposerBusy(true);
}

export function leaveBusy(): void {
  S.busy = false;
  S.abortCtrl = null;
  tellShell({ type: 'davudov:busy', busy: false }, location.origin);
  setComposerBusy(false);
  refocus();
}

/** Says under the composer what a message that is being sent still waits for; without a text the usual words. */
export function showProgress(text = LOOK.busy.hint): void {
  const hint = $('composerHint');
  if (hint) hint.textContent = text;
}

/** Sending is never blocked: while a turn runs, a message waits in the queue. */
function setComposerBusy(busy: boolean): void {
  const look = busy ? LOOK.busy : LOOK.idle;
  $('composerBox')?.classList.toggle('queueing', busy);
  showProgress(look.hint);
  const send = $('send');
  if (send) Object.assign(send, { title: look.send, ariaLabel: look.send });
  send?.classList.toggle('primary', !busy); // one of the two is the strong one
  const stop = $('stop');
  if (stop) stop.hidden = !busy;
  renderQueue(); // it says what happens to the next item
}
