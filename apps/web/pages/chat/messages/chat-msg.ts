import { html, nothing, render, type TemplateResult } from 'lit';
import { clockTime, monthAndDay } from '#kit';
import { uploadUrl } from '../../data/chat/uploads.ts';
import type { MessageAttachment } from '../records.ts';
import { showAnswer } from './artifacts/artifact-list.ts';
import type { ArtifactInput } from './artifacts/artifact-records.ts';
import { $, followEnd, followSoon, scrollToEnd } from './conversation.ts';
import { ICON_COPY, ICON_THUMB } from './icons.ts';
import { attachVisionTag } from './images/vision-tag.ts';
import { renderMentions } from './markdown/render.ts';

type BubbleRole = 'user' | 'bot';

/** Appends a bubble to the conversation. */
export function addMsg(...message: Parameters<typeof newMsg>): HTMLElement {
  const bubble = newMsg(...message);
  $('msgs')?.append(bubble);
  followSoon();
  return bubble;
}

/** A bubble that stands nowhere yet. `at`: when it was said; 0 when nobody knows any more. */
export function newMsg(
  role: BubbleRole,
  text: string,
  meta = '',
  attachments: MessageAttachment[] = [],
  artifacts: ArtifactInput[] = [],
  at = Date.now(),
): HTMLElement {
  const bubble = document.createElement('div');
  bubble.className = `msg ${role}`;
  render(
    html`${role === 'bot' ? html`${msgHead(at)}<div class="body"></div>` : userHtml(text, attachments)}
      ${meta ? html`<div class="meta">${meta}</div>` : nothing} ${actionsRow(role, at)}`,
    bubble,
  );
  if (role === 'bot') showAnswer(bubble, text, artifacts);
  return bubble;
}

/** Appends a line of the system's own, which must not look like the model's words. */
export function addNotice(text: string): HTMLElement {
  const line = document.createElement('div');
  line.className = 'msg-notice';
  line.textContent = text;
  $('msgs')?.append(line);
  scrollToEnd();
  return line;
}

export function msgHead(at = Date.now()): TemplateResult {
  return html`<div class="msg-head"><b>Tarnello</b>${at ? html` · <time>${timeOf(at)}</time>` : nothing}</div>`;
}

/** The time of day, with the date before it when that is not today. */
function timeOf(at: number): string {
  const date = new Date(at);
  const today = date.toDateString() === new Date().toDateString();
  const day = today ? '' : `${monthAndDay(date)} `;
  return day + clockTime(date);
}

/** The buttons carry no handlers of their own: the page's act on them. */
export function actionsRow(role: BubbleRole = 'bot', at = Date.now()): TemplateResult {
  return html`<div class="msg-actions">
    <time>${at ? timeOf(at) : nothing}</time>
    <button type="button" class="msg-copy" aria-label="复制" data-tip="复制">${ICON_COPY}</button>
    <button type="button" class="msg-quote" aria-label="引用这条消息" data-tip="引用">引用</button>
    ${role === 'bot' ? feedbackButtons() : nothing}
  </div>`;
}

function feedbackButtons(): TemplateResult {
  return html`<button type="button" class="msg-like" aria-label="有帮助" data-tip="有帮助">${ICON_THUMB}</button>
    <button type="button" class="msg-dislike" aria-label="没帮助" data-tip="没帮助">${ICON_THUMB}</button>`;
}

function userHtml(text: string, attachments: MessageAttachment[]): TemplateResult {
  return html`${attachments.length ? html`<div class="msg-atts">${attachments.map(attachment)}</div>` : nothing}
    <div class="body">${renderMentions(text)}</div>`;
}

function attachment({ name, kind, relPath }: MessageAttachment): TemplateResult {
  const address = uploadUrl(relPath.split('/').at(-1)!);
  if (kind === 'image') {
    const tag = attachVisionTag(kind);
    return html`<a class="att-image" href=${address} target="_blank" rel="noopener">
      <img loading="lazy" alt=${name} src=${address} />${tag ? html`<span class="att-tag">${tag}</span>` : nothing}
    </a>`;
  }
  if (kind === 'video') return html`<video class="att-video" controls preload="metadata" src=${address}></video>`;
  return html`<span class="att-file">📄 ${name || '文件'}</span>`;
}

// Load errors and successes don't bubble, so they are caught on their way down.
globalThis.document?.addEventListener('error', ({ target }) => markBroken(target), { capture: true });
globalThis.document?.addEventListener('load', ({ target }) => target instanceof HTMLImageElement && followEnd(), {
  capture: true,
});

function markBroken(image: EventTarget | null): void {
  const link = image instanceof HTMLImageElement && image.closest('.md-img');
  if (!link) return;
  image.remove();
  link.classList.add('broken');
  link.removeAttribute('href');
  link.append('图片加载失败');
}
