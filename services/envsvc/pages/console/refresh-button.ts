/*
 * A button that reloads one source, joining a load of it that already runs.
 */
import { html, type TemplateResult } from 'lit';
import { whileBusy } from '#kit';
import { type LoadKey, reload } from './loads.ts';

export function refreshButton(key: LoadKey, label = '刷新'): TemplateResult {
  return html`<button type="button" @click=${whileBusy(() => reload(key))}>${label}</button>`;
}
