import { html, nothing, type TemplateResult } from 'lit';
import { ifDefined } from 'lit/directives/if-defined.js';
import { orDash } from '../formats.ts';

export interface StatTile {
  label: string;
  value: unknown;
  note?: unknown;
  /** Where the work behind the figure is done. */
  href?: string;
  /** Leads there within the page. */
  act?: () => void;
  tip?: string;
  /** Somebody has to do something about it. */
  waits?: boolean;
  /** How much of something is used up, drawn as a bar. */
  share?: { used: number; of: number };
}

/**
 * A row of key figures.
 *
 *     statTiles([{ label: '已用内存', value: 12, note: 'GB', share: { used: 12, of: 64 } }])
 */
export function statTiles(tiles: readonly StatTile[]): TemplateResult {
  return html`<div class="stat-tiles">${tiles.map(tile)}</div>`;
}

/** From five digits on they are read in groups. */
const FIGURE = new Intl.NumberFormat('zh-CN', { useGrouping: 'min2' });

function tile({ label, value, note, href, act, tip, waits, share }: StatTile): TemplateResult {
  const content = html`
    <span class="label">${label}</span>
    <strong>${typeof value === 'number' ? FIGURE.format(value) : orDash(value)}</strong>
    ${share ? shareBar(share.used, share.of, label) : nothing}
    ${note ? html`<span class="hint">${note}</span>` : nothing}
  `;
  const look = waits ? 'card waits' : 'card';
  if (act) return html`<button type="button" class=${look} title=${ifDefined(tip)} @click=${act}>${content}</button>`;
  return href ? html`<a class=${look} href=${href}>${content}</a>` : html`<div class=${look}>${content}</div>`;
}

/** A bar that turns to a warning at four fifths and to an alarm when nothing is left. Nothing for an unknown whole. */
function shareBar(used: number, of: number, label: string): TemplateResult | typeof nothing {
  if (!(of > 0)) return nothing;
  const tone = used >= of ? 'bad' : used / of >= 0.8 ? 'warn' : '';
  return html`
    <span class="bar-share ${tone}" role="progressbar" aria-label=${label} aria-valuemin="0" aria-valuemax=${of} aria-valuenow=${used}>
      <i style="width:${Math.min(100, (used / of) * 100)}%"></i>
    </span>
  `;
}
