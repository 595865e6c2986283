import type { Reply } from '#kit';
import { NO_MARKET } from '../cards/not-set-up.ts';
import { appRelease, environmentsOverview, myEnvironments, myEnvRequests } from '../data/apps/environments.ts';
import { httpError } from './faults.ts';
import { authNotice, redraw, setNotice, state } from './state.ts';

let loading = false;
/** Asked for while a load runs, whose answers may be older than the change behind this question. */
let next: LoadOptions | undefined;

interface LoadOptions {
  /** What still shows needs no word about a refresh that failed. */
  silent?: boolean;
}

/** Reads everything that the page shows, and draws it. */
export async function load({ silent = false }: LoadOptions = {}): Promise<void> {
  if (loading) {
    next = { silent: silent && (next?.silent ?? true) };
    return;
  }
  loading = true;
  try {
    await loadAll(silent);
  } catch (fault) {
    reportError(fault); // one record that the page can't read must not end its refreshes
    setNotice(`刷新失败：${(fault as Error).message || '网络错误'}${state.vms.length ? '，显示上次数据' : ''}`, FAILED);
  }
  loading = false;
  const again = next;
  next = undefined;
  if (again) await load(again);
}

const FAILED = { bad: true, retry: true };

async function loadAll(silent: boolean): Promise<void> {
  const [overview, list, requests] = await Promise.all([environmentsOverview(), myEnvironments(), myEnvRequests()]);
  if (overview.ok && overview.data) state.overview = overview.data;
  if (takeEnvironments(list, silent)) {
    takeRequests(requests);
    await loadReleasePointers();
  }
  redraw();
}

/** False when there is nothing to show at all. */
function takeEnvironments(reply: Awaited<ReturnType<typeof myEnvironments>>, silent: boolean): boolean {
  if (reply.ok) {
    const { rows, summary, canWrite } = reply.data;
    Object.assign(state, { vms: rows, summary, canWrite, listReady: true });
    setNotice('');
  } else if (reply.status === 401) {
    const nothing = { vms: [], summary: undefined, canWrite: false, requests: [], reqNotice: '' };
    Object.assign(state, nothing, { listReady: true });
    authNotice();
  } else if (state.marketMissing) {
    setNotice(NO_MARKET, { settings: true });
    return false;
  } else if (state.vms.length || state.overview) {
    if (!silent) setNotice(`刷新失败：${httpError(reply)}，显示上次数据`, FAILED);
  } else {
    state.canWrite = false;
    setNotice(`我的算力暂不可用：${httpError(reply)}`, FAILED);
    return false;
  }
  return true;
}

const READ = { requestsReady: true, reqNotice: '' };

/** Without any answer everything stays as it was. */
function takeRequests(reply: Awaited<ReturnType<typeof myEnvRequests>>): void {
  if (reply.ok) Object.assign(state, { requests: reply.data.requests, ...READ });
  else if (reply.status === 401) Object.assign(state, { requests: [], ...READ });
  else if (reply.status) state.reqNotice = `申请记录读取失败：${httpError(reply as Reply<unknown>)}`;
}

/** Without them the environments only lack a word about which version is online. */
async function loadReleasePointers(): Promise<void> {
  const apps = new Set(state.vms.flatMap(({ appId }) => appId ?? []));
  const replies = await Promise.all([...apps].map((appId) => appRelease(appId)));
  state.releases = new Map(replies.flatMap(({ ok, data }) => (ok ? [[data.appId, data]] : [])));
}
