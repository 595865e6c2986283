import { html, nothing, render, type TemplateResult } from 'lit';
import type { CatalogCoverage, CatalogSystemRow } from '#contracts/catalog-views';
import type { DataRequest } from '#contracts/data-service';
import { clockTime, latest, monthAndDay, statusTag } from '#kit';
import { progressTag } from '../../cards/data-requests.ts';
import { goToPage } from '../../client/index.ts';
import { catalogCoverage, catalogSystems } from '../../data/station/catalog.ts';
import { myDataRequests } from '../../data/station/data-requests.ts';
import { $ } from '../messages/index.ts';
import { type Badge, setBadge } from './dock-tabs.ts';

const REFRESH_MS = 10_000;
const newestRequests = latest();

/** Keeps the data tab up to date: what the station's systems offer, and how the user's requests stand. */
export function initDataTab(): void {
  $('dsApply')?.addEventListener('click', () => void openApplyDialog());
  window.addEventListener('davudov:dock-tab', (event) => {
    if ((event as CustomEvent<{ tab: string }>).detail.tab === 'data') void loadDsRequests();
  });
  window.setInterval(() => document.hidden || void loadDsRequests(), REFRESH_MS);
  show('dsCatalog', '加载中…');
  show('dsRequests', '暂无申请');
  void loadDsCatalog();
  void loadDsRequests();
}

export async function openApplyDialog(): Promise<void> {
  const { applyForData } = await import('./data-application.ts');
  await applyForData(loadDsRequests);
}

export async function loadDsCatalog(): Promise<void> {
  const [systems, coverage] = await Promise.all([catalogSystems(), catalogCoverage()]);
  const { rows, available } = systems.data ?? {};
  const isUnset = systems.status === 400; // the page's server knows of no data service: nothing to try again
  const isThere = isUnset || (systems.ok && available !== false);
  const share = sharesOf(coverage.ok ? coverage.data.columnStats : undefined);
  show(
    'dsCatalog',
    !isThere
      ? awayHtml()
      : rows?.length
        ? rows.map((row) => systemHtml(row, share.get(row.code)))
        : '还没有接入的子系统',
  );
}

function awayHtml(): TemplateResult {
  return html`数据服务不可达 · <button type="button" class="link" @click=${loadDsCatalog}>重试</button>`;
}

/** By system: in how many percent of the stations that should have it it is connected. */
function sharesOf(stats: CatalogCoverage['columnStats'] = []): Map<string, number> {
  return new Map(
    stats.flatMap(({ system, connected, missing, na }): [string, number][] => {
      const all = connected + missing + na;
      return all > 0 ? [[system, Math.round((100 * connected) / all)]] : [];
    }),
  );
}

function systemHtml(row: CatalogSystemRow, share: number | undefined): TemplateResult {
  const { name, code, state, devices, points } = row;
  const isOn = state === 'connected';
  return html`<li>
    <div class="row">
      <b class="cut" title=${name || code}>${name || code}</b>${statusTag(isOn ? 'ok' : 'plain', isOn ? '在线' : '未连接')}
      <button type="button" class="link" @click=${() => goToPage('catalog')}>在数据目录查看</button>
    </div>
    <div class="hint">
      ${devices || 0} 台设备 · ${points || (devices ? '—' : 0)} 个点位${share === undefined ? nothing : ` · 覆盖 ${share}%`}
    </div>
    ${share === undefined ? nothing : barHtml(share)}
  </li>`;
}

function barHtml(percent: number): TemplateResult {
  return html`<span class="bar-share"><i style="width: ${percent}%"></i></span>`;
}

export async function loadDsRequests(): Promise<void> {
  const signal = newestRequests();
  const reply = await myDataRequests(signal);
  if (signal.aborted) return;
  if (!reply.body || reply.status === 502) {
    setBadge('data', { text: '数据不可用', title: '数据申请接口不可达', look: 'empty' });
    return show('dsRequests', '申请记录不可用');
  }
  if (reply.status === 401) {
    setBadge('data', { text: '未登录', title: reply.message, look: 'empty' });
    return show('dsRequests', reply.message);
  }
  const requests = reply.data?.requests ?? [];
  setBadge('data', badgeOf(requests));
  show('dsRequests', requests.length ? requests.map(requestHtml) : '暂无申请');
}

const BADGES: Record<string, { badge: string; look: Badge['look'] }> = {
  pending: { badge: '申请中', look: 'submitted' },
  approved: { badge: '已通过', look: 'published' },
  rejected: { badge: '已驳回', look: 'returned' },
};

/** What matters most of all requests: one that waits, then one that went through. */
export function badgeOf(requests: Pick<DataRequest, 'status'>[]): Badge {
  for (const [status, { badge, look }] of Object.entries(BADGES)) {
    const count = requests.filter((request) => request.status === status).length;
    if (count) return { text: `${badge} ${count}`, title: '我的数据申请状态', look };
  }
  return { text: '无申请', title: '还没有数据服务申请', look: 'empty' };
}

function requestHtml({ system, category, days, at, status, progress }: DataRequest): TemplateResult {
  return html`<li>
    <div class="row"><b class="grow cut" title=${system}>${system}</b>${progressTag(status)}</div>
    <div class="hint">${category} · ${days} 天 · ${monthAndDay(at)}&nbsp;${clockTime(at)}</div>
    ${status === 'pending' ? barHtml(progress ?? 25) : nothing}
  </li>`;
}

function show(id: string, content: unknown): void {
  const list = $(id);
  if (list) render(Array.isArray(content) ? content : html`<li class="hint">${content}</li>`, list);
}
