import { html, nothing, type TemplateResult } from 'lit';
import { tellShell, whileBusy } from '#kit';
import { askForServices } from '../cards/not-set-up.ts';
import { goToPage } from '../client/index.ts';
import { refreshDataKey } from '../data/client/accounts.ts';
import { startCatalogRetry } from './loading/key-wait.ts';
import { loadAll } from './loading/load.ts';
import { state } from './state.ts';

/** Why there is no catalogue, or only an old one, and what the user can do about it. */
export function notice(): TemplateResult | typeof nothing {
  const { notice: now, connection, subline, inBrowser } = state;
  // Inside the client's frame the top bar is left out, which says so otherwise.
  if (!now)
    return connection.state === 'err' ? html`<p class="notice warn framed-only" role="status">${subline}</p>` : nothing;
  const { title, message, hint, action } = now;
  return html`
    <section class="notice warn" id="catalogNotice" role="alert">
      <div class="grow"><h2>${title}</h2><p>${message}</p><p>${hint}</p></div>
      ${action === 'login' ? html`<button type="button" class="primary" @click=${signIn}>去登录</button>` : nothing}
      ${action === 'refresh' ? html`<button type="button" class="primary" @click=${whileBusy(fetchKey)}>重新领取</button>` : nothing}
      ${inBrowser ? nothing : html`<button type="button" @click=${openSettings}>打开设置</button>`}
      <button type="button" @click=${whileBusy(loadAll)}>重试</button>
    </section>`;
}

function openSettings(): void {
  askForServices();
  goToPage('settings');
}

function signIn(): void {
  tellShell({ type: 'davudov:login' });
  startCatalogRetry(loadAll);
}

async function fetchKey(): Promise<void> {
  await refreshDataKey();
  await loadAll();
}
