/*
 * Lists the steps of a release in the order given, one row for each that was reported, unlike the
 * stepper with its fixed slots. Time, detail and error appear only where a step has them.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { ReleaseStep } from '#contracts/environment-releases';
import { statusTag } from '#kit';
import { msText } from './words.ts';

/** Every step of a release with what it brought or why it failed. */
export function stepRows(steps: readonly ReleaseStep[] = []): TemplateResult {
  if (steps.length === 0) return html`<p class="hint">无步骤明细</p>`;
  return html`
    <ol class="steps">
      ${steps.map(
        ({ name, ok, ms, detail, error }) => html`
          <li>
            ${outcomeTag(ok)} <strong>${name || '步骤'}</strong>
            ${ms === undefined ? nothing : html`<span class="hint">${msText(ms)}</span>`}
            ${detail ? html`<code>${JSON.stringify(detail)}</code>` : nothing}
            ${error ? html`<p class="fault">${error}</p>` : nothing}
          </li>`,
      )}
    </ol>`;
}

/**
 * `failed` lets a caller name the bad outcome in its own words; the good one is fixed.
 */
export function outcomeTag(ok: boolean, failed = '失败'): TemplateResult {
  return ok ? statusTag('ok', '成功') : statusTag('bad', failed);
}
