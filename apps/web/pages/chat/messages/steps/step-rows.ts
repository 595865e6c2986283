/*
 * Turns timeline steps into rows that unfold. Each row shows mark, label, name and duration; a
 * step with something to tell becomes a button, with its details already built but hidden in the
 * element after it. Input and result pass through `displayOf` before they are shown, while the
 * texts of an edit are masked here by `redact`. Folding lives in the DOM alone: the click handlers
 * flip `hidden` and `ariaExpanded`, and the templates hold these as fixed attributes, so drawing
 * the same template again leaves an unfolded row open.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { guard } from 'lit/directives/guard.js';
import { isRecord } from '#common/text';
import type { TimelineStep } from './chat-runview.ts';
import { clip, displayOf, fmtMs, redact, stepLabel } from './step-texts.ts';

const STATUS = {
  running: { mark: '◌', tone: 'running', word: '运行中' },
  error: { mark: '✗', tone: 'error', word: '失败' },
  ok: { mark: '✓', tone: 'done', word: '完成' },
};

const EDIT_LINES = 60;

/** The rows of a timeline. Steps that have ended are not drawn again. */
export function stepsHtml(steps: TimelineStep[]): TemplateResult[] | typeof nothing {
  if (steps.length === 0) return nothing;
  // The guard compares status, duration and result, so a running step is drawn again whenever its
  // `ms` grows. A change to any other field alone does not redraw the row.
  return steps.map(
    (step) => html`<div class="tl-step">${guard([step.status, step.ms, step.result], () => stepRow(step))}</div>`,
  );
}

function stepRow(step: TimelineStep): TemplateResult {
  const { mark, tone } = STATUS[step.status] ?? STATUS.ok;
  const line = html`<span class="tl-mark ${tone}" aria-hidden="true">${mark}</span>
    <span class="tl-label">${step.label || stepLabel(step.name)}</span>
    <span class="tl-name">${step.name}</span>
    ${step.status === 'error' ? html`<span class="tag bad">失败</span>` : nothing}
    <span class="tl-ms">${fmtMs(step.ms)}</span>`;
  // Only a step that ended well with nothing to show loses its button. A running or failed one
  // keeps it even when input and result are empty.
  const silent = step.status === 'ok' && !step.resultTruncated && !displayOf(step.input) && !displayOf(step.result);
  if (silent) return html`<div class="tl-row">${line}</div>`;
  return html`<button
      type="button"
      class="tl-row"
      data-tl-act="step"
      title="点开看参数与结果"
      aria-expanded="false"
      @click=${toggleDetail}
    >${line}</button>
    <div class="tl-detail" hidden>${stepDetailHtml(step)}</div>`;
}

function toggleDetail(event: Event): void {
  const row = event.currentTarget as HTMLElement;
  // The detail must stay the very next element after the button in `stepRow`.
  const detail = row.nextElementSibling as HTMLElement;
  detail.hidden = !detail.hidden;
  row.ariaExpanded = String(!detail.hidden);
}

/**
 * A failed step with neither input nor result gets both notes: nothing was recorded, and no error
 * detail came back.
 */
export function stepDetailHtml(step: TimelineStep): TemplateResult {
  const input = displayOf(step.input);
  const result = displayOf(step.result);
  const failed = step.status === 'error';
  const { word } = STATUS[step.status] ?? STATUS.ok;
  return html`<div class="tl-facts">
      <span>状态 <b class=${failed ? 'error' : ''}>${word}（status=${step.status}）</b></span>
      <span>耗时 <b>${fmtMs(step.ms)}</b></span>
      ${step.callId ? html`<span>调用 <code>${step.callId}</code></span>` : nothing}
    </div>
    ${editHtml(step)} ${input ? sectionHtml('参数', input) : nothing}
    ${result ? sectionHtml('结果', result, failed) : nothing}
    ${step.resultTruncated ? html`<p class="tl-note">结果过长，服务端已截断（最多 4096 字）。</p>` : nothing}
    ${
      input || result || step.resultTruncated
        ? nothing
        : html`<p class="tl-note">这一步没有记录参数与结果（旧版本任务）。</p>`
    }
    ${failed && !result ? html`<p class="tl-note error">这一步失败了，但没有返回错误详情。</p>` : nothing}`;
}

/** What an edit replaced, and by what. */
function editHtml({ name, input }: TimelineStep): TemplateResult | typeof nothing {
  if (name !== 'edit' || !isRecord(input)) return nothing;
  const { old_string: before, new_string: after } = input;
  // One empty side is still drawn, so a pure insertion shows an empty box above the new text.
  if (!before && !after) return nothing;
  return html`<div class="tl-edit" role="group" aria-label="改动前后">
    <div class="tl-title">改前</div>
    <pre class="tl-pre old">${firstLines(String(before ?? ''))}</pre>
    <div class="tl-title">改后</div>
    <pre class="tl-pre new">${firstLines(String(after ?? ''))}</pre>
  </div>`;
}

function firstLines(text: string): string {
  // Masking comes before the cut, so it sees the whole text. Of 63 lines, 60 are shown and the
  // last row counts the 3 left.
  const lines = redact(text).split(/\r?\n/);
  const left = lines.length - EDIT_LINES;
  return left > 0 ? [...lines.slice(0, EDIT_LINES), `…（还有 ${left} 行）`].join('\n') : lines.join('\n');
}

function sectionHtml(title: string, text: string, failed = false): TemplateResult {
  const { show, more, total } = clip(text);
  const label = `展开（共 ${total} 字）`;
  return html`<div class="tl-sec">
    <div class="tl-title">
      ${title}
      ${
        more
          ? html`<button
            type="button"
            class="quiet small"
            data-tl-act="more"
            data-label=${label}
            aria-expanded="false"
            @click=${toggleWhole}
          >${label}</button>`
          : nothing
      }
    </div>
    <pre class="tl-pre ${failed ? 'error' : ''}">${show}</pre>
    ${more ? html`<pre class="tl-pre tl-pre-full ${failed ? 'error' : ''}" hidden>${text}</pre>` : nothing}
  </div>`;
}

function toggleWhole(event: Event): void {
  const button = event.currentTarget as HTMLElement;
  // Relies on the order in `sectionHtml`: the clipped text first, the whole one second. The button
  // exists only when both do.
  const [short, whole] = button.closest('.tl-sec')!.querySelectorAll<HTMLElement>('.tl-pre');
  const open = whole!.hidden;
  whole!.hidden = !open;
  short!.hidden = open;
  button.ariaExpanded = String(open);
  // The label with the total is kept in `data-label`, since the button's own text is overwritten
  // on unfolding.
  button.textContent = open ? '收起' : button.dataset.label!;
}
