/*
 * Loads the plugin catalogue together with what is installed and who is signed in, and installs,
 * updates or removes plugins. A click leads to a question and, after a yes, to act, which marks
 * the plugin as busy, calls the gateway and on success reads both the library and the market
 * again. The tiles are drawn from the shared market object, so redraw has to follow its changes.
 */
import { html } from 'lit';
import { compareVersions } from '#common/versions';
import type { CatalogueEntry } from '#contracts/plugins';
import { mount, type Reply, whileBusy } from '#kit';
import { $ } from '../../client/index.ts';
import { accountStatus } from '../../data/client/accounts.ts';
import {
  installedPlugins,
  installPlugin,
  pluginCatalogue,
  uninstallPlugin,
  updatePlugin,
} from '../../data/client/plugins.ts';
import { ask } from './ask.ts';
import { loadPlugins } from './library.ts';
import { type Market, marketCards } from './market-cards.ts';
import { tell } from './message.ts';
import { hintOf, permText } from './texts.ts';

/** The operators count as administrators here; what they may do, the gateway decides. */
const ADMINS = ['admin', 'ops'];

const ACCOUNT_MS = 4000;
const byVersion = compareVersions('numbers');

const market: Market = { items: undefined, installed: [], error: '', detail: '', fetchedAt: '', busy: new Set() };
let me: { name: string; admin: boolean } | null = null;
let redraw = () => {};

/** The plugins that can be had beyond those that came with the client. */
export function startPluginMarket(): void {
  redraw = mount($('pluginMarket'), () => marketCards(market, { install, uninstall }));
  $('plugMarketRefresh').addEventListener('click', whileBusy(loadMarket));
  void loadMarket();
}

async function loadMarket(): Promise<void> {
  // The result of loadMe isn't in the list because it goes into me; it is awaited here all the
  // same, since accountText reads me below.
  const [catalogue, installed] = await Promise.all([pluginCatalogue(), installedPlugins(), loadMe()]);
  // Asks whether both replies had a body, not whether they succeeded: a refused catalogue with a
  // body still lets the installed list be renewed.
  const answered = Boolean(catalogue.body && installed.body);
  if (answered) market.installed = installed.data?.items ?? [];
  // Empty, not undefined: marketCards would otherwise go on saying that it loads and never reach
  // the error.
  market.items = [];
  market.detail = String(catalogue.body?.detail ?? '');
  if (catalogue.ok && answered) {
    market.items = newestOnly(catalogue.data.plugins ?? []);
    market.error = '';
    // The first 19 characters of an ISO time end with the seconds, so fractions and zone fall
    // away.
    market.fetchedAt = (catalogue.data.updatedAt ?? '').slice(0, 19).replace('T', ' ');
    $('plugMarketHint').textContent =
      `安装/更新/卸载需要管理员 · ${accountText()} · 目录更新于 ${market.fetchedAt || '未知'}`;
  } else {
    market.error = answered ? catalogue.message || 'market_unavailable' : silence(catalogue, installed);
    // Without an answer the earlier time stays, and marketCards adds it to the notice.
    if (answered) market.fetchedAt = '';
  }
  redraw();
}

/** The gateway installs the newest version that there is, so an older one is not on offer. */
function newestOnly(entries: CatalogueEntry[]): CatalogueEntry[] {
  const isNewer = (one: CatalogueEntry, other: CatalogueEntry) =>
    one.id === other.id && byVersion(one.version, other.version) > 0;
  // An entry goes when the same id is there with a higher version: of 1.2.0 and 1.3.0, only 1.3.0
  // is kept.
  return entries.filter((entry) => !entries.some((other) => isNewer(other, entry)));
}

function silence(...replies: Reply<unknown>[]): string {
  return replies.some(({ error }) => error === 'timeout') ? '等了 6 秒没有应答' : '本机服务未响应';
}

async function loadMe(): Promise<void> {
  const { data } = await accountStatus({ timeoutMs: ACCOUNT_MS });
  // One of the two is enough. The result only steers texts; install goes on without asking for it.
  const manages = data?.services?.market === 'admin' || ADMINS.includes(data?.role ?? '');
  me = data?.currentUser ? { name: data.currentUser, admin: manages } : null;
}

function accountText(): string {
  if (!me) return '当前：未登录';
  return `当前：${me.name}（${me.admin ? '管理员' : '普通使用者，不能安装/卸载'}）`;
}

/** Installs the plugin, or brings it to the catalogue's version. */
async function install(id: string, isUpdate: boolean): Promise<void> {
  const verb = isUpdate ? '更新' : '安装';
  const entry = market.items?.find((item) => item.id === id);
  const title = entry?.title || id;
  if (!(await ask({ title: `${verb}「${title}」`, content: whatComes(entry), action: verb }))) return;
  await act(id, verb, title, () => (isUpdate ? updatePlugin(id) : installPlugin(id)));
}

function whatComes(entry: CatalogueEntry | undefined) {
  return html`<p>${entry ? `版本 ${entry.version} · ` : ''}来自插件市场</p>
    <p>权限：${permText(entry?.permissions)}</p>
    <p class="hint">安装后立即生效，可在上方启用/停用。插件会以本机工具身份运行，只装你信任的包。</p>
    ${
      me && !me.admin
        ? html`<p class="hint">当前账号 ${me.name} 不是管理员，这一步可能会被服务器拒绝（会告诉你怎么办）。</p>`
        : ''
    }`;
}

async function uninstall(id: string): Promise<void> {
  const content = html`<p>插件文件会被删除，重新安装需要重新下载。</p>
    <p class="hint">已安装插件的启用状态会一并清掉。</p>`;
  if (await ask({ title: `卸载「${id}」`, content, action: '卸载' }))
    await act(id, '卸载', id, () => uninstallPlugin(id));
}

async function act(id: string, verb: string, title: string, work: () => Promise<Reply<unknown>>): Promise<void> {
  // Tested after the question, as the same plugin may have become busy while it was open.
  // Different plugins can be worked on at the same time.
  if (market.busy.has(id)) return;
  market.busy.add(id);
  redraw();
  const reply = await work();
  if (reply.ok) {
    tell(`已${verb}「${title}」`);
    // Both are read before the busy mark goes, so the button is free only once its label fits the
    // new state.
    await Promise.all([loadPlugins(), loadMarket()]);
  } else {
    showOpError(verb, reply);
  }
  market.busy.delete(id);
  redraw();
}

function showOpError(verb: string, { status, message }: Reply<unknown>): void {
  const code = status === 0 ? '本机服务未响应' : message || `HTTP ${status}`;
  const { text, fix } = hintOf(code);
  tell(`${verb}失败：${text}`, 'bad');
  const content = html`<p>${text}</p><p class="hint">${fix}</p><p class="hint">错误码：<code>${code}</code></p>`;
  // Not awaited, so that act can release the plugin while the dialog is still open.
  void ask({ title: `${verb}失败`, content, cancel: false });
}
