/*
 * Counts what waits in other services and draws it as linked tiles. A load starts three counts
 * side by side, and each writes into one shared object as soon as it settles; `noteWaiting` then
 * passes numbers to the navigation and redraws the page, so the tiles fill one after another. A
 * count is undefined before it came, null when it could not be read, and otherwise a number; the
 * tiles draw these three differently, so they must stay apart on the way.
 */
import { html, type TemplateResult } from 'lit';
import type { DataRequest } from '#contracts/data-service';
import { listAlerts } from '#contracts/environment-alerts';
import { latest, orDash, type Reply } from '#kit';
import { listDataRequests, listKeyRequests, listKeys } from '../../calls/keys.ts';
import { askBehind } from '../../calls/market.ts';
import { dataRequestRows, expiringSoon } from '../../shared/data-access.ts';
import { known, noteWaiting } from '../known.ts';

/** What waits elsewhere; null where it could not be read, missing until it came. */
interface Waiting {
  requests?: number | null;
  keys?: number | null;
  alerts?: number | null;
}

type Stateful = { status?: string };

/** Counts what several services have for an administrator to do. Each of them may fail or be slow by itself. */
export function todos() {
  const newest = latest();
  const found: Waiting = {};
  return {
    get waiting() {
      return found;
    },
    async load(): Promise<void> {
      const signal = newest();
      const note = async (name: keyof Waiting, count: Promise<number | null>) => {
        const value = await count;
        // A newer load aborts this signal, so a slow old answer can't overwrite a fresher count.
        if (signal.aborted) return;
        found[name] = value;
        // The navigation holds plain numbers, so a count that is missing or unreadable goes there
        // as 0. This also runs for the alerts, which aren't passed on: the redraw inside is what
        // brings their tile up to date.
        noteWaiting({ keys: found.keys ?? 0, data: found.requests ?? 0 });
      };
      await Promise.all([
        note('keys', expiringKeys(signal)),
        note('requests', pendingRequests(signal)),
        note('alerts', openAlerts(signal)),
      ]);
    },
  };
}

async function expiringKeys(signal: AbortSignal): Promise<number | null> {
  const reply = await listKeys(signal);
  if (!reply.ok) return null;
  const { keys, incomplete } = reply.data;
  // From an incomplete list, two expiring keys still count as 2, but none found gives null.
  return sumOf([keys.filter((key) => expiringSoon(key)).length], !incomplete);
}

/** Those of developers and those of users, as far as they can be read. */
async function pendingRequests(signal: AbortSignal): Promise<number | null> {
  const [forApps, forUsers] = await Promise.all([
    listKeyRequests(signal, { status: 'pending' }),
    listDataRequests(signal),
  ]);
  // `dataRequestRows` takes the whole reply and not its data, so the second callback ignores its
  // argument; it runs only once the reply is known to be ok.
  const counts = [
    counted(forApps, ({ requests }) => requests, 'pending'),
    counted(forUsers, () => dataRequestRows<DataRequest>(forUsers), 'pending'),
  ];
  return sumOf(counts, !counts.includes(null));
}

/** None among what could be read doesn't mean that nothing waits, unless that was all. */
function sumOf(counts: readonly (number | null)[], isAll: boolean): number | null {
  // A sum of 0 is falsy and falls through to the second part: [3, null] gives 3, [0, null] gives
  // null, and [0, 0] with everything read gives 0.
  return counts.reduce<number>((sum, count) => sum + (count ?? 0), 0) || (isAll ? 0 : null);
}

async function openAlerts(signal: AbortSignal): Promise<number | null> {
  const reply = await askBehind(listAlerts, {}, { status: 'open' }, { signal });
  return counted(reply, ({ alerts }) => alerts, 'open');
}

/**
 * A failed reply gives null, a good one without rows gives 0. The filter is needed even after a
 * request for one status, because the data requests are fetched without naming any.
 */
function counted<T>(reply: Reply<T>, rows: (data: T) => Stateful[] | undefined, status: string): number | null {
  return reply.ok ? (rows(reply.data) ?? []).filter((row) => row.status === status).length : null;
}

export function todoTiles({ requests, keys, alerts }: Waiting): TemplateResult {
  return html`
    <div class="stat-tiles">
      ${tile('待审核版本', known.waiting.reviews, '送审中，等待逐关审核', '#/reviews')}
      ${tile('待审批数据申请', requests, '应用级 + 用户级合计', '#/data')}
      ${tile('KEY 30 天内到期', keys, '到期前需轮换或重新签发', '#/keys?expiring=1')}
      ${tile('环境异常', alerts, '环境台未恢复告警', '/env/admin/#/alerts')}
    </div>`;
}

function tile(label: string, count: number | null | undefined, note: string, href: string): TemplateResult {
  // `#/data` stays in this console and this tab; `/env/admin/#/alerts` starts with a slash and
  // opens a new one.
  const away = !href.startsWith('#');
  return html`
    <a class="card" href=${href} target=${away ? '_blank' : '_self'} rel="noreferrer">
      <span class="label">${label}</span>
      <strong class=${count === 0 || count === undefined ? 'muted' : ''}>${count === undefined ? '…' : orDash(count)}</strong>
      <span class="hint">${note}</span>
      <span class="next">${count === 0 ? '已清空' : '去处理'} →</span>
    </a>`;
}
