import { html, nothing, type TemplateResult } from 'lit';
import type { AdminAppRow } from '#contracts/market-admin';

const SHOWN = 3;

/** A few of somebody's apps by name, and how many more there are. */
export function appChips(appIds: readonly string[], apps: readonly AdminAppRow[]): TemplateResult {
  const nameOf = (id: string) => apps.find(({ appId }) => appId === id)?.name || id;
  const more = appIds.length - SHOWN;
  return html`
    <div class="app-chips">
      ${appIds.slice(0, SHOWN).map((id) => html`<span class="tag cut" title=${nameOf(id)}>${nameOf(id)}</span> `)}
      ${more > 0 ? html`<span class="hint">+${more}</span>` : nothing}
    </div>`;
}
