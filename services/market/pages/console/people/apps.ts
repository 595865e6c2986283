import { html, nothing, type TemplateResult } from 'lit';
import type { AdminAppRow } from '#contracts/market-admin';

const SHOWN = 3;

/** A few of somebody's apps by name, cut where they need too much room, and how many more there are. */
export function appChips(appIds: readonly string[], apps: readonly AdminAppRow[]): TemplateResult {
  const nameOf = (id: string) => apps.find(({ appId }) => appId === id)?.name || id;
  const more = appIds.length - SHOWN;
  const names = (ids: readonly string[]) => ids.map(nameOf).join('、');
  return html`
    <div class="row" title=${names(appIds)}>
      <span class="cut">${names(appIds.slice(0, SHOWN))}</span>
      ${more > 0 ? html`<span class="hint">+${more}</span>` : nothing}
    </div>`;
}
