import { latest } from '#kit';
import { appStatus, appUpdates, loadApps as askForApps } from '../data/apps/apps.ts';
import { isShown, show, sift } from './filters.ts';
import { type AppStatus, appNamed, changed, page } from './state.ts';

/** The browser holds six connections to the gateway: what the user does meanwhile must not wait for the market. */
const LANES = 4;

/** With many apps and a market far away the answer may need half a minute. */
const PATIENCE_MS = 1000;

const newestList = latest();
const newestUpdates = latest();
/** Counts the questions after states; an answer to an earlier one never replaces that to a later one. */
let asks = 0;
const answered = new Map<string, number>();
let asking = 0;

/** Reads the list, and then how its adopted apps stand in the market. */
export async function loadApps(): Promise<void> {
  const signal = newestList();
  const reply = await askForApps(signal);
  if (signal.aborted) return;
  const away = page.inBrowser ? 'Web 版不提供本机应用工作区' : '网关不可达';
  page.fault = reply.ok && reply.data ? '' : away;
  if (reply.ok && reply.data) {
    const { workspace, apps } = reply.data;
    const found = sift(reply.data, { examples: isShown('examples'), history: isShown('history') });
    Object.assign(page, { workspace, all: apps, ...found, loaded: true });
    if (page.current && !appNamed(page.current.name)) page.current = undefined; // deleted in another window
    void refreshStatuses();
  }
  changed();
}

/** The same from time to time. A silent market may need longer than that, and is not asked again meanwhile. */
export function keepUp(): void {
  if (!document.hidden && !asking) void loadApps();
}

/** Reads the list after work on an app. Whoever did it wants to see the app, even if that passes for an example. */
export async function loadWith(name: string): Promise<void> {
  await loadApps();
  const app = appNamed(name);
  if (!app || page.apps.includes(app)) return;
  show('examples', true);
  await loadApps();
}

export function refreshStatuses(): Promise<void> {
  return loadStatuses(page.apps.filter(({ adopted }) => adopted).map(({ name }) => name));
}

/** Shows all answers at once, so that the cards move once. */
export async function loadStatuses(names: readonly string[]): Promise<void> {
  if (!names.length) return;
  const ask = ++asks;
  const found = new Map<string, AppStatus>();
  const waiting = names.values();
  const lane = async () => {
    for (const name of waiting) {
      const reply = await appStatus(name);
      found.set(name, reply.ok && reply.data ? reply.data : { state: 'unknown' });
    }
  };
  asking++;
  await Promise.all(Array.from({ length: LANES }, lane));
  asking--;
  for (const [name, status] of found) {
    if (ask < (answered.get(name) ?? 0)) continue;
    answered.set(name, ask);
    page.statuses.set(name, status);
  }
  changed();
}

/** Of an app that is gone nothing stays, for the next one of its name. */
export function forgetStatus(name: string): void {
  answered.set(name, ++asks);
  page.statuses.delete(name);
}

/** Reads the list once its cards can come with their marks, or without them when the market takes its time. */
export async function loadWithUpdates(load = loadApps): Promise<void> {
  const updates = loadUpdates();
  await Promise.race([updates, new Promise((next) => setTimeout(next, PATIENCE_MS))]);
  await load();
  void updates.then(changed);
}

/** Which apps have another version in the market. */
async function loadUpdates(): Promise<void> {
  const signal = newestUpdates();
  const { ok, data } = await appUpdates(signal);
  if (!signal.aborted) page.updates = new Map((ok && data?.apps?.map((update) => [update.name, update])) || []);
}
