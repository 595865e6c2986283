import { html, type TemplateResult } from 'lit';
import { toast } from '#kit';
import { sendFeedback } from '../../../data/chat/feedback.ts';
import { S } from '../../chat-state.ts';
import { type Bubble, bubbleOf, change } from '../bubble.ts';
import { ICON_THUMB } from '../icons.ts';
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

/** Messages whose rating is on its way: a second click must not file it twice. */
const SENDING = new WeakSet<Bubble>();
const IDS = new WeakMap<Bubble, string>();
let ids = 0;

export function alreadyFeedbacked({ rated }: Bubble): boolean {
  return rated !== undefined;
}

/** The id of a message for as long as the page lives. */
export function messageIdOf(bubble: Bubble): string {
  const id = IDS.get(bubble) ?? `m-${Date.now().toString(36)}-${++ids}`;
  IDS.set(bubble, id);
  return id;
}

/** What the answer says as it is drawn, without its steps, cards and buttons. */
export function feedbackTextOf({ element }: Bubble): string {
  return (element.querySelector('.body') ?? element).textContent.trim();
}

/** Shows a message as rated. */
export function markFeedbacked(bubble: Bubble, rating: string): void {
  change(bubble, { rated: rating === 'like' ? 'like' : 'dislike' });
}

const TIPS = { like: '有帮助', dislike: '没帮助' };

/** The rating that was given can be read in place of the buttons. */
export function ratingButtons({ rated }: Bubble): TemplateResult[] {
  return (['like', 'dislike'] as const).map((kind) => {
    const isGiven = rated === kind;
    const tip = isGiven ? FB_DONE_TEXT : TIPS[kind];
    return html`<button type="button" class="msg-${kind} ${isGiven ? 'done' : ''}" aria-label=${tip} data-tip=${tip}
      ?disabled=${rated !== undefined} ?hidden=${rated !== undefined && !isGiven}
      >${isGiven ? FB_DONE_TEXT : ICON_THUMB}</button>`;
  });
}

/** Files a rating, and gives whether the gateway has taken it. */
async function submit(kind: Kind, bubble: Bubble, reason = '', note = ''): Promise<boolean> {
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
  const bubble = bubbleOf(button);
  if (!bubble || alreadyFeedbacked(bubble)) return;
  if (bubble.status === 'running') return toast('这一轮还在执行，结束后再反馈');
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
