import { html, type TemplateResult } from 'lit';

/** What a colour says, on every page: fine, waiting for somebody, wrong, to be known, neither. */
export type Tone = 'ok' | 'warn' | 'bad' | 'info' | 'plain';

/**
 * A state in a word. The mark before it has a shape of its own for each tone, so that a column of states can be read
 * at a glance without its colours.
 *
 *     statusTag('ok', '运行中')
 */
export function statusTag(tone: Tone, label: unknown): TemplateResult {
  return html`<span class="tag ${tone}"><i class="mark"></i>${label}</span>`;
}
