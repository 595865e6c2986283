/*
 * Turns the state of the plugin market into tiles and passes clicks on to two callbacks, changing
 * nothing itself. Loading, a fault and an empty market are told apart in that order before a tile
 * is drawn. Catalogue entries come first, with a button to install or update; installed market
 * plugins that the catalogue doesn't list follow, and only these get a button to remove them.
 */
import { html, nothing } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { CatalogueEntry, InstalledPlugin } from '#contracts/plugins';
import { permText } from './texts.ts';

export interface Market {
  /** What the catalogue offers; undefined until it was asked. */
  items: CatalogueEntry[] | undefined;
  installed: InstalledPlugin[];
  /** Why there is no catalogue; empty when there is one. */
  error: string;
  /** More about it, from the gateway. */
  detail: string;
  /** When the catalogue was last changed. */
  fetchedAt: string;
  /** Plugins that are being installed or removed. */
  busy: Set<string>;
}

interface Hands {
  install(id: string, isUpdate: boolean): void;
  uninstall(id: string): void;
}

export function marketCards(market: Market, hands: Hands): unknown {
  const { items, installed, error, detail, fetchedAt } = market;
  // This is tested before the error, so a load that failed has to set items to an empty array, or
  // its fault would stay hidden behind the loading text.
  if (!items) return html`<p class="hint">加载中…</p>`;
  if (error) {
    const kept = fetchedAt ? `（缓存于 ${fetchedAt}）` : '';
    return html`<p class="notice">目录不可用：${error}${kept}。已安装的插件仍可正常启停。</p>
      ${detail && detail !== error ? html`<p class="hint">${detail}</p>` : nothing}`;
  }
  // Installed plugins with another source than 'market' are left out, so they get no tile of their
  // own when the catalogue lacks them.
  const strays = installed.filter(({ id, source }) => source === 'market' && !items.some((item) => item.id === id));
  if (!items.length && !strays.length) return html`<p class="hint">目录里暂时没有可安装的插件。</p>`;
  return html`<div class="tiles">
    ${repeat(
      items,
      ({ id, version }) => `${id} ${version}`,
      (item) => marketCard(item, market, hands),
    )}
    ${repeat(
      strays,
      ({ id }) => id,
      (plugin) => strayCard(plugin, market, hands),
    )}
  </div>`;
}

function marketCard(entry: CatalogueEntry, { installed, busy }: Market, { install }: Hands) {
  const { id, version, title, summary, kind, permissions, changelog } = entry;
  const own = installed.find((plugin) => plugin.id === id);
  // With 1.2.0 in the catalogue: not installed offers to install it, an own 1.2.0 is up to date
  // and disables the button, an own 1.1.0 offers the update.
  const label = !own ? `安装 ${version}` : own.version === version ? '已是最新' : `更新到 ${version}`;
  return html`<section class="tile">
    <header><h3>${title || id}</h3></header>
    ${summary ? html`<p>${summary}</p>` : nothing}
    <p class="badges"><span class="tag">${kind || 'tool'}</span> <span class="tag">${version}</span></p>
    <p class="hint">权限：${permText(permissions)}</p>
    ${changelog ? html`<p class="hint">更新：${changelog}</p>` : nothing}
    ${own ? html`<p class="hint">已安装 ${own.version} · 来源 ${own.source}</p>` : nothing}
    <button
      type="button"
      class="small"
      ?disabled=${own?.version === version}
      aria-busy=${busy.has(id)}
      @click=${() => install(id, Boolean(own))}
    >${label}</button>
  </section>`;
}

/**
 * The button isn't disabled while the plugin is busy; act in the market ignores an id that is
 * already being worked on.
 */
function strayCard({ id, version }: InstalledPlugin, { busy }: Market, { uninstall }: Hands) {
  return html`<section class="tile">
    <header><h3>${id}</h3></header>
    <p class="hint">已安装 ${version}（不在当前目录里）</p>
    <button type="button" class="small danger" aria-busy=${busy.has(id)} @click=${() => uninstall(id)}>卸载</button>
  </section>`;
}
