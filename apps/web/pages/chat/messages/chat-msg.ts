/*
 * Builds the messages of the conversation and draws them with lit. `newMsg` makes a record with
 * its own element and a `draw` that renders the record's present fields into it, so a change is
 * shown by altering the record and drawing again; `addMsg` also appends it to the conversation.
 * The role picks one of two templates, and both end with the meta line and the row of buttons.
 * `streamAnswer` hands the text over to a stream, after which the template leaves it out. Two
 * listeners on the document handle images that load or fail.
 */
import { html, nothing, render, type TemplateResult } from 'lit';
import { guard } from 'lit/directives/guard.js';
import { clockTime, monthAndDay } from '#kit';
import { uploadUrl } from '../../data/chat/uploads.ts';
import type { MessageAttachment } from '../records.ts';
import { heldWrites } from './approval/approval-area.ts';
import { artsHtml, mdArgs } from './artifacts/artifact-list.ts';
import { type ArtifactInput, dedupeArts } from './artifacts/artifact-records.ts';
import { appendBubble, type Bubble } from './bubble.ts';
import { followEnd } from './conversation.ts';
import { changeButton, changeRow } from './diff/chat-diff.ts';
import { ratingButtons } from './feedback/chat-feedback.ts';
import { ICON_COPY } from './icons.ts';
import { attachVisionTag } from './images/vision-tag.ts';
import { md, renderMentions } from './markdown/render.ts';
import { streamMd } from './markdown/stream.ts';
import { planCardHtml } from './plan/plan-card.ts';
import { changeRun } from './steps/run-changes.ts';
import { runLineHtml } from './steps/run-line.ts';
import { teamHtml } from './team/team-card.ts';
import { turnActions } from './turn-actions.ts';

export { addNotice } from './notice.ts';

/** Appends a message to the conversation. */
export function addMsg(
  role: Bubble['role'],
  text: string,
  meta = '',
  attachments: MessageAttachment[] = [],
  artifacts: ArtifactInput[] = [],
  at = Date.now(),
): Bubble {
  const bubble = newMsg({ role, text, meta, attachments, files: artifacts, at });
  appendBubble(bubble);
  return bubble;
}

/**
 * Callers pass files as raw artifacts, whereas the record holds cards, so the type of `files` is
 * swapped here.
 */
type KnownMessage = Pick<Bubble, 'role'> & Partial<Omit<Bubble, 'files'>> & { files?: ArtifactInput[] };

/** A message that stands nowhere yet. */
export function newMsg({ files = [], ...known }: KnownMessage): Bubble {
  const element = document.createElement('div');
  element.className = `msg ${known.role}`;
  // The order of the fields matters. `known` overrides the defaults, even with a key that is
  // explicitly `undefined`, while `element` and `draw` come last so that no caller can replace
  // them. `files` was taken out of `known` beforehand; otherwise the raw list would overwrite the
  // deduplicated cards.
  const bubble: Bubble = {
    status: 'ok',
    at: Date.now(),
    text: '',
    meta: '',
    attachments: [],
    approvals: [],
    notice: '',
    files: dedupeArts(files),
    allFiles: false,
    changes: 0,
    actions: [],
    placeholder: false,
    ...known,
    element,
    // Reads `bubble` at the time of drawing, so changes must be made to this very object: a copy's
    // `draw` would still show the original.
    draw: () => render(bubble.role === 'bot' ? answerHtml(bubble) : questionHtml(bubble), element),
  };
  // The first drawing creates the `.body` element that `streamAnswer` looks up.
  bubble.draw();
  return bubble;
}

/** Has an answer drawn as it grows, at the same cost from its first word to its last. */
export function streamAnswer(bubble: Bubble): void {
  // The bubble must have been drawn before, or there is no `.body` to find. Setting `stream` also
  // makes `wholeText` return nothing, so that lit and the stream don't both write the text.
  bubble.stream = streamMd(bubble.element.querySelector<HTMLElement>('.body')!, {}, followEnd);
}

function questionHtml(bubble: Bubble): TemplateResult {
  return html`${attsHtml(bubble.attachments)}
    <div class="body">${renderMentions(bubble.text)}</div>
    ${metaHtml(bubble)} ${actionsRow(bubble)}`;
}

/** Where each part of an answer stands. Who follows a turn sees a held write before the words that come after it. */
function answerHtml(bubble: Bubble): TemplateResult {
  const { run, approvals, notice, status } = bubble;
  // False for a restored run and also when there is no run. The held writes then stand below the
  // text instead of above it, in one of the two places and never in both.
  const wasFollowed = run && !run.restored;
  // A plan only hides the body and doesn't remove it, so `.body` can still be found in the
  // element.
  return html`${msgHead(bubble.at)}
    ${run ? runLineHtml(run, () => changeRun(bubble, { open: !run.open })) : nothing}
    ${wasFollowed ? heldWrites(approvals) : nothing}
    ${planCardHtml(bubble)}
    <div class="body ${status === 'running' ? 'streaming' : ''}" ?hidden=${bubble.plan !== undefined}>${wholeText(bubble)}</div>
    ${notice ? html`<div class="msg-notice">${notice}</div>` : nothing}
    ${wasFollowed ? nothing : heldWrites(approvals)}
    ${teamHtml(bubble)} ${artsHtml(bubble)} ${changeRow(bubble)} ${metaHtml(bubble)} ${actionsRow(bubble)}`;
}

function wholeText({ stream, text, files }: Bubble): unknown {
  if (stream) return nothing; // it draws the text by itself
  // Either `false` or the list of files. `guard` compares by identity and renders the Markdown
  // again only if the text or this value differs. A text without a backtick or a closing bracket
  // is therefore not rendered again for a new list, and a list changed in place goes unnoticed.
  const named = /[`\]]/.test(text) && files;
  return guard([text, named], () => md(text, mdArgs(files)));
}

export function msgHead(at = Date.now()): TemplateResult {
  // A time of 0 leaves out the time, and only an omitted argument means now.
  return html`<div class="msg-head"><b>Tarnello</b>${at ? html` · <time>${timeOf(at)}</time>` : nothing}</div>`;
}

function metaHtml({ meta }: Bubble): TemplateResult | typeof nothing {
  return meta ? html`<div class="meta">${meta}</div>` : nothing;
}

/** The time of day, with the date before it when that is not today. */
function timeOf(at: number): string {
  const date = new Date(at);
  // Compares calendar days in the reader's time zone, at the moment of drawing: 23:59 yesterday
  // gets a date even two minutes later.
  const today = date.toDateString() === new Date().toDateString();
  const day = today ? '' : `${monthAndDay(date)} `;
  return day + clockTime(date);
}

/** Most of the buttons carry no handlers of their own: the page's act on them. */
export function actionsRow(bubble: Bubble): TemplateResult {
  return html`<div class="msg-actions">
    <time>${bubble.at ? timeOf(bubble.at) : nothing}</time>
    <button type="button" class="msg-copy" aria-label="复制" data-tip="复制">${ICON_COPY}</button>
    <button type="button" class="msg-quote" aria-label="引用这条消息" data-tip="引用">引用</button>
    ${bubble.role === 'bot' ? answerButtons(bubble) : nothing}
  </div>`;
}

function answerButtons(bubble: Bubble): TemplateResult {
  const { run, actions, turnId } = bubble;
  // The details button depends on a known run, the two after the turn's actions on a `turnId`. An
  // empty id still counts as one here; only `undefined` hides them.
  return html`${ratingButtons(bubble)} ${run ? DETAILS : nothing} ${turnActions(actions)}
    ${turnId === undefined ? nothing : html`${traceButton(turnId)} ${changeButton(turnId)}`}`;
}

const DETAILS = html`<button type="button" class="msg-trace" aria-label="查看本轮执行详情"
  title="本轮执行详情（name/status/ms/input/result，已脱敏，可复制）">执行详情</button>`;

function traceButton(turnId: string): TemplateResult {
  // For an empty id, `nothing` makes lit leave out the `data-turn-id` attribute altogether.
  return html`<button type="button" class="msg-traceview" aria-label="查看这一轮的执行轨迹"
    title="看这一轮的执行轨迹（每一步的参数与结果，可展开、可导出）" data-turn-id=${turnId || nothing}>轨迹</button>`;
}

export function attsHtml(attachments: MessageAttachment[]): TemplateResult | typeof nothing {
  return attachments.length ? html`<div class="msg-atts">${attachments.map(attachment)}</div>` : nothing;
}

function attachment({ name, kind, relPath }: MessageAttachment): TemplateResult {
  // Only the last part of the path goes into the address: `a/b/c.png` gives `c.png`. Splitting
  // yields at least one part, so `!` holds.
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
// Acts on images anywhere in the document. The optional chaining lets the module load where there
// is no document.
globalThis.document?.addEventListener('load', ({ target }) => target instanceof HTMLImageElement && followEnd(), {
  capture: true,
});

function markBroken(image: EventTarget | null): void {
  // The link must be found before the image is removed, since `closest` would find nothing from a
  // detached image. Images outside `.md-img`, attachments among them, are left as they are.
  const link = image instanceof HTMLImageElement && image.closest('.md-img');
  if (!link) return;
  image.remove();
  link.classList.add('broken');
  link.removeAttribute('href');
  link.append('图片加载失败');
}
