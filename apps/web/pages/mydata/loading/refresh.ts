import type { AppListItem } from '#contracts/apps';
import { latest } from '#kit';
import { NO_DATA_SERVICE } from '../../cards/not-set-up.ts';
import { redrawParts } from '../../client/index.ts';
import { dataKeyStatus } from '../../data/apps/app-keys.ts';
import { loadApps } from '../../data/apps/apps.ts';
import { accountStatus } from '../../data/client/accounts.ts';
import { marketRoot, serviceSettings } from '../../data/client/services.ts';
import { appDataUsage, catalogNodes } from '../../data/station/catalog.ts';
import { myDataRequests } from '../../data/station/data-requests.ts';
import { applyForm } from '../apply/form-state.ts';
import type { AppData } from '../records.ts';
import { dropSyncedLocalRequests } from '../requests/rows.ts';
import { state } from '../state.ts';
import { appDataOf, unconfirmed } from './app-data.ts';

const ACCOUNT_MS = 15_000;
const KEY_MS = 8000;
const USAGE_MS = 6000;
/** Each app costs a question to the market. */
export const MOST_APPS = 10;
const AT_ONCE = 3;

const newestRequests = latest();
/** The last one about each app. */
const questions = new Map<string, object>();
let running = false;

/** Reads everything anew. What the user has in person stands there before the apps are asked about, which is slow. */
export async function refreshAll(): Promise<void> {
  if (running) return;
  running = true;
  try {
    Object.assign(state, { loadingAssets: true, loadingRequests: true });
    redrawParts();
    await Promise.all([loadAccount(), loadServices()]);
    await Promise.all([loadCatalog(), loadAppList(), loadUserRequests()]);
    settle();
    await loadAppDataKeys();
  } finally {
    settle();
    running = false;
  }
}

/** Shows what has been read so far. */
export function settle(): void {
  Object.assign(state, { loadingAssets: false, loadingRequests: false });
  dropSyncedLocalRequests();
  redrawParts();
}

async function loadAccount(): Promise<void> {
  const { ok, data } = await accountStatus({ timeoutMs: ACCOUNT_MS });
  const name = (ok && data?.currentUser) || '';
  state.account = { known: Boolean(ok && data), loggedIn: name !== '', name, email: (ok && data?.email) || '' };
  applyForm.contact ||= state.account.email || name;
  redrawParts();
}

async function loadServices(): Promise<void> {
  const { ok, data } = await serviceSettings();
  state.missing = { market: ok && !marketRoot(data.center.base), data: ok && !data.configured };
}

async function loadCatalog(): Promise<void> {
  const { status, ok, data } = await catalogNodes();
  state.catalog = ok ? (data.nodes ?? []) : undefined;
  if (ok) {
    // Without the IoT engine the list is short or empty, and doesn't say that there is nothing.
    const isAway = data.available === false && !state.catalog?.length;
    state.catalogError = isAway ? `数据目录暂时不可用（${data.reason || '物联组件不可达'}）。` : '';
  } else {
    const isSilent = status === 0 || (status >= 200 && status < 300);
    state.catalogError = isSilent ? '数据目录服务不可达。' : `数据目录暂时不可用（HTTP ${status}）。`;
  }
}

async function loadAppList(): Promise<void> {
  const { ok, data } = await loadApps();
  state.apps = (ok && data?.apps) || [];
}

export async function loadUserRequests(): Promise<void> {
  const signal = newestRequests();
  const { ok, status, message, data } = await myDataRequests(signal);
  if (signal.aborted) return;
  state.userRequests = (ok && data?.requests) || [];
  if (ok) state.userError = '';
  else if (state.missing.data) state.userError = NO_DATA_SERVICE;
  else if (status === 401) state.userError = message;
  else if (status === 0) state.userError = '本机网关不可达，暂时读不到你本人的数据申请。';
  else if (status === 503 && message)
    state.userError = `${message}。`; // there is no key to ask with
  else state.userError = `数据申请服务暂时不可用（HTTP ${status}）；这不代表没有授权。`;
}

/** The ones changed last, a few at a time. What was known of an app stays until its answer is there. */
async function loadAppDataKeys(): Promise<void> {
  const apps = state.apps.slice(0, MOST_APPS);
  for (const name of state.appData.keys()) {
    if (!apps.some((app) => app.name === name)) state.appData.delete(name);
  }
  const queue = apps.values();
  const work = async () => {
    for (const app of queue) await loadOneAppDataKey(app);
  };
  await Promise.all(Array.from({ length: AT_ONCE }, work));
}

export async function loadOneAppDataKey(app: AppListItem): Promise<void> {
  const question = {};
  questions.set(app.name, question);
  const found = await askAbout(app);
  // After a new request an answer from before it would take it away again.
  if (questions.get(app.name) === question) state.appData.set(app.name, found);
}

async function askAbout(app: AppListItem): Promise<AppData> {
  const reply = await dataKeyStatus(app.name, { timeoutMs: KEY_MS });
  if (!reply.ok || !reply.data) return unconfirmed(app, reply);
  const usage = await appDataUsage(app.appId, { timeoutMs: USAGE_MS });
  return appDataOf(app, reply.data, usage.ok ? usage.data : undefined);
}
