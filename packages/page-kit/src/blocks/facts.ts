import { html, type TemplateResult } from 'lit';
import { orDash } from '../formats.ts';

/**
 * Names and values, one below the other. A value that is missing shows as a dash.
 *
 *     facts([['应用', app.name], ['状态', statusTag('ok', '生效')]])
 */
export function facts(pairs: readonly (readonly [name: string, value: unknown])[]): TemplateResult {
  return html`<dl class="facts">${pairs.map(([name, value]) => html`<div><dt>${name}</dt><dd>${orDash(value)}</dd></div>`)}</dl>`;
}
