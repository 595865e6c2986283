import { clockSeconds, dayAndTime, latest, type Reply } from '#kit';
import type { RunEnv } from '../../client/env.ts';
import { accountStatus } from '../../data/client/accounts.ts';
import { marketRoot } from '../../data/client/services.ts';
import { findGateway, gateway } from '../../data/gateway.ts';
import { type CatalogViews, catalogView } from '../../data/station/catalog.ts';
import { figure, pointCount } from '../figures.ts';
import { replyFault } from '../reply-fault.ts';
import { type CatalogPageState, change, state } from '../state.ts';
import { startCatalogRetry, stopWaiting } from './key-wait.ts';
import { isForbidden, type LoadFault, noticeOf } from './notice.ts';
import { keepCopy, usableCopy } from './offline-copy.ts';

const newest = latest();

/** The one way in which the catalogue is loaded. What is on the screen stays until newer data have come. */
export async function loadAll(): Promise<void> {
  const signal = newest();
  stopWaiting();
  setConn('loading', '加载中…');
  const copyTime = state.stats ? '' : showCopy();
  const isWeb = followRunMode(await window.davudovEnv.detect());
  const loaded = await loadViews(state.scale, signal);
  if (signal.aborted) return; // a newer load is under way
  if ('stats' in loaded) return showLoaded(loaded);
  if (!state.stats || isForbidden(loaded)) return explain(loaded, isWeb, signal);
  const kept = copyTime ? `下面是 ${copyTime} 的缓存数据` : '保留上次加载的数据';
  change({ subline: `刷新失败（${loaded.message}）；${kept}` });
  setConn('err', '目录服务未响应 · 显示上次数据');
}

function setConn(now: CatalogPageState['connection']['state'], text: string): void {
  change({ connection: { state: now, text } });
}

/** Gives the time of the copy; empty when there is none to show. */
function showCopy(): string {
  const copy = usableCopy();
  if (!copy) return '';
  const time = dayAndTime(copy.at);
  take(copy.data, copy.scale || state.scale);
  setConn('loading', `显示 ${time} 的缓存，正在刷新…`);
  return time;
}

function showLoaded(views: CatalogViews): void {
  take(views, state.scale);
  keepCopy(state.scale, views);
  change({ notice: null });
  setConn('ok', `已加载 · ${views.stats.scaleLabel} · ${clockSeconds()}`);
}

/** What is really connected has no sizes to choose from, whatever size was chosen. */
function take(views: CatalogViews, scale: string): void {
  change({ ...views, scale: views.stats.scale === 'REAL' ? 'REAL' : scale, subline: headline(views.stats) });
}

function headline(stats: CatalogViews['stats']): string {
  const { metrics = [], simulated, asOf } = stats;
  const value = (key: string) => metrics.find((metric) => metric.key === key)?.value ?? 0;
  const source = simulated ? '仿真数据' : '物联组件实时接入';
  // Of stable points an engine that tells no quality has none.
  const points = value('points') || stats.catalog?.points;
  return `${figure(value('systems'))} 个系统 · ${figure(value('devices'))} 台设备 · ${pointCount(points, stats)} 个点位 · ${source} · 刷新于 ${dayAndTime(asOf)}`;
}

async function loadViews(scale: string, signal: AbortSignal): Promise<CatalogViews | LoadFault> {
  const replies = await Promise.all([
    catalogView('stats', scale, signal),
    catalogView('systems', scale, signal),
    catalogView('coverage', scale, signal),
    catalogView('gaps', scale, signal),
    catalogView('timeline', scale, signal),
  ]);
  const fault = replies.map(faultOf).find((found) => found !== null);
  if (fault) return fault;
  const [stats, systems, coverage, gaps, timeline] = replies.map(({ data }) => data);
  return { stats, systems, coverage, gaps, timeline } as CatalogViews;
}

/** A reply that was made without the IoT engine is empty, but doesn't mean that there is nothing. */
function faultOf(reply: Reply<CatalogViews[keyof CatalogViews]>): LoadFault | null {
  if (reply.ok) {
    const { available, reason } = reply.data;
    return available === false ? { message: reason || '物联组件不可达', status: 0 } : null;
  }
  const status = reply.status >= 200 && reply.status < 300 ? 0 : reply.status;
  return { message: replyFault(reply, '读取目录失败'), status };
}

async function explain(fault: LoadFault, isWeb: boolean, signal: AbortSignal): Promise<void> {
  change({ subline: `无法连接 ${gateway() || '同源 BFF'}：${fault.message}` });
  setConn('err', isForbidden(fault) ? '需要登录/数据 KEY' : '目录服务未响应');
  const account = await accountStatus({ signal });
  if (signal.aborted) return;
  const notice = noticeOf(fault, account.data, isWeb);
  change({ notice });
  if (notice.action) startCatalogRetry(loadAll);
}

/** Takes over where the gateway and the workbench are, and says whether this is the web client. */
function followRunMode({ mode, base, configured, services }: RunEnv): boolean {
  const isWeb = mode === 'web';
  findGateway(() => base);
  // Without a market the workbench is still reached through the page's own server, if there is a data service.
  const market = isWeb ? '' : marketRoot(services?.center?.base);
  const adminUrl = market || configured ? `${market || location.origin}/data/admin/` : '';
  change({ inBrowser: isWeb, envConfigured: configured, adminUrl });
  return isWeb;
}
