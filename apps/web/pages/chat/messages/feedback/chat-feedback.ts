import { toast } from '#kit';
import { sendFeedback } from '../../../data/chat/feedback.ts';
import { S } from '../../chat-state.ts';
import { buildFeedbackPayload, clipFeedbackText } from './feedback-payload.ts';

export {
  buildFeedbackPayload,
  clipFeedbackText,
  FB_NOTE_MAX,
  FB_REASON_MAX,
  FB_REASONS,
  FB_TEXT_MAX,
} from './feedback-payload.ts';

export const FB_DONE_TEXT = '已反馈';

type Kind = 'like' | 'dislike';

/** Bubbles whose rating is on its way: a second click must not file it twice. */
const SENDING = new WeakSet<HTMLElement>();
const IDS = new WeakMap<HTMLElement, string>();
let ids = 0;

export function alreadyFeedbacked(bubble: HTMLElement): boolean {
  return Boolean(bubble.dataset.feedback);
}

/** The id of a bubble for as long as the page lives. */
export function messageIdOf(bubble: HTMLElement): string {
  const id = IDS.get(bubble) ?? `m-${Date.now().toString(36)}-${++ids}`;
  IDS.set(bubble, id);
  return id;
}

/** What the answer says, without its steps, cards and buttons. */
export function feedbackTextOf(bubble: HTMLElement): string {
  return (bubble.querySelector('.body') ?? bubble).textContent.trim();
}

/** Shows a bubble as rated. */
export function markFeedbacked(bubble: HTMLElement, rating: string): void {
  const kind: Kind = rating === 'like' ? 'like' : 'dislike';
  bubble.dataset.feedback = kind;
  for (const button of bubble.querySelectorAll<HTMLButtonElement>('.msg-like, .msg-dislike')) {
    button.disabled = true;
    button.ariaDisabled = 'true';
    if (button.matches(`.msg-${kind}`)) {
      button.textContent = FB_DONE_TEXT;
      button.dataset.tip = FB_DONE_TEXT;
      button.ariaLabel = FB_DONE_TEXT;
      button.classList.add('done');
    } else button.hidden = true;
  }
}

/** Files a rating, and gives whether the gateway has taken it. */
async function submit(kind: Kind, bubble: HTMLElement, reason = '', note = ''): Promise<boolean> {
  if (alreadyFeedbacked(bubble)) {
    toast('这条消息已经反馈过了');
    return false;
  }
  if (SENDING.has(bubble)) return false;
  const text = feedbackTextOf(bubble);
  const payload = buildFeedbackPayload({
    kind,
    reason,
    note,
    text,
    sessionId: S.sessionId,
    messageId: messageIdOf(bubble),
  });
  if ('error' in payload) {
    toast(`反馈失败：${payload.message}`);
    return false;
  }
  SENDING.add(bubble);
  const reply = await sendFeedback(payload);
  SENDING.delete(bubble);
  if (!reply.ok) {
    const refusal = clipFeedbackText(reply.body?.detail) || reply.message || `HTTP ${reply.status}`;
    toast(`反馈失败：${reply.status ? refusal : '网络不可用，稍后再试'}`);
    return false;
  }
  markFeedbacked(bubble, kind);
  toast(kind === 'like' ? '已记录：这条回答有帮助' : '已记录反馈，谢谢');
  return true;
}

async function rate(button: HTMLElement): Promise<void> {
  const bubble = button.closest<HTMLElement>('.msg');
  if (!bubble || alreadyFeedbacked(bubble)) return;
  if (bubble.querySelector('.body.streaming')) return toast('这一轮还在执行，结束后再反馈');
  if (button.matches('.msg-like')) {
    await submit('like', bubble);
    return;
  }
  const { openDislikeMenu } = await import('./feedback-menu.ts');
  openDislikeMenu(button, (reason, note) => submit('dislike', bubble, reason, note));
}

globalThis.document?.addEventListener('click', (event) => {
  const button = event.target instanceof Element && event.target.closest<HTMLElement>('.msg-like, .msg-dislike');
  if (!button) return;
  event.preventDefault();
  void rate(button);
});
