import type { AppListItem } from '#contracts/apps';
import { latest } from '#kit';
import { appRevisions, appStatus, loadApps } from '../../data/apps/apps.ts';
import { dock } from './dock-state.ts';

interface Listener {
  redraw(): void;
  /** An app has a revision that came after the page was opened. */
  newWork(): void;
}

let listener: Listener = { redraw() {}, newWork() {} };
/** The newest revision of each app at the last look; none before the first one. */
let baseline: Map<string, number> | undefined;
/** Apps that were there when the page was opened. */
let old = new Set<string>();
let polling = false;
/** Counts what the user has changed: a list that was asked for before is out of date. */
let changes = 0;
let statusAsk = 0;
let statusOf = '';
const newestRevisions = latest();
let asksRevisions = false;

export function onApps(heard: Listener): void {
  listener = heard;
}

/** Looks what apps there are. The one that is shown stays as long as it is there. */
export async function poll(): Promise<void> {
  if (polling) return;
  polling = true;
  const before = changes;
  const reply = await loadApps();
  polling = false;
  if (before !== changes) return poll();
  dock.unreachable = !reply.ok;
  if (reply.ok) takeApps(reply.data?.apps ?? []);
  listener.redraw();
}

/** The user has renamed, adopted or deleted an app: what comes next has to know. */
export function appsChanged(): void {
  changes++;
  listener.redraw();
}

function takeApps(apps: AppListItem[]): void {
  if (hasNewWork(apps)) listener.newWork();
  dock.apps = apps;
  const app = apps.find(({ name }) => name === dock.name) ?? byChange(apps)[0];
  if (app) showApp(app);
  else clearApp();
}

/** The one changed last first; of two with the same time the one listed first. */
export function byChange(apps: AppListItem[]): AppListItem[] {
  return apps.toSorted((a, b) => b.updatedAt - a.updatedAt);
}

function hasNewWork(apps: AppListItem[]): boolean {
  const known = baseline;
  baseline = new Map(apps.map(({ name, latestRev }) => [name, latestRev || 0]));
  if (!known) old = new Set(baseline.keys());
  return known !== undefined && apps.some(({ name, latestRev }) => latestRev > (known.get(name) ?? 0));
}

export function showApp(app: AppListItem): void {
  const { name, latestRev, adopted } = app;
  if (name !== dock.name)
    Object.assign(dock, { name, status: undefined, revisions: [], supportsRevs: true, latest: -1 });
  Object.assign(dock, { app, adopted: adopted ?? null });
  const isNews = latestRev !== dock.latest;
  if (isNews) Object.assign(dock, { latest: latestRev || 0, rev: latestRev || 0 });
  if (isNews || (!dock.supportsRevs && !asksRevisions)) void loadRevisions();
  void loadAppStatus();
}

export function clearApp(): void {
  newestRevisions();
  statusAsk++;
  statusOf = '';
  const none = { name: '', app: undefined, revisions: [], latest: 0, rev: 0, adopted: null, status: undefined };
  Object.assign(dock, none, { awaitsRevision: false });
}

async function loadRevisions(): Promise<void> {
  const { name } = dock;
  const signal = newestRevisions();
  asksRevisions = true;
  dock.awaitsRevision = dock.rev === 0 && dock.supportsRevs;
  // This look gives an old app its first revision, which is no new work.
  const isFirst = old.has(name) && baseline?.get(name) === 0;
  if (isFirst) baseline?.set(name, 1);
  const reply = await appRevisions(name);
  if (isFirst && !reply.data?.latest) baseline?.set(name, 0);
  if (signal.aborted) return;
  asksRevisions = false;
  dock.awaitsRevision = false;
  dock.supportsRevs = reply.ok;
  dock.revisions = (reply.ok && reply.data?.revisions) || [];
  if (reply.ok) dock.latest = reply.data?.latest || dock.revisions.length;
  if (!reply.ok) dock.rev = 0;
  else if (dock.rev === 0 || dock.rev > dock.latest) dock.rev = dock.latest;
  listener.redraw();
}

/** Asks how far the app has come. The market may take its time, so a look that is under way is waited for. */
export async function loadAppStatus({ anew = false } = {}): Promise<void> {
  const { name } = dock;
  if (!name || (statusOf === name && !anew)) return;
  const ask = ++statusAsk;
  statusOf = name;
  const reply = await appStatus(name);
  if (ask !== statusAsk) return;
  statusOf = '';
  dock.status = (reply.ok && reply.data) || { state: 'unknown' };
  listener.redraw();
}
