import { ENVIRONMENT_WORK_MS } from '#contracts/environment-work';
import type { EnvOverview, PublicVm } from '#contracts/environments';
import type { VersionRow } from '#contracts/market-apps';
import type { MyAppsView } from '#contracts/market-center';
import type { EnvAction, EnvRequest, EnvRequestDraft, MyEnvsView, MyEnvView } from '#contracts/market-environments';
import type { AppReleaseView } from '#contracts/market-releases';
import { type Reply, type RequestOptions, request } from '#kit';
import { askGateway, path } from '../gateway.ts';

declare global {
  interface Window {
    /** Where the environment service's overview is, when not on the page's own origin. */
    DAVUDOV_ENV_API?: string;
  }
}

const READ_MS = 12_000;
const QUICK_MS = 5000;
const MARKET = '/market/api/v1';

/** The gateway signs in at the market by itself. In a browser the market is asked directly. */
let inBrowser = false;

export function askMarketDirectly(): void {
  inBrowser = true;
}

export function myEnvironments(): Promise<Reply<MyEnvsView>> {
  return askCentre('/my-envs');
}

export function myEnvironment(envId: string, options: RequestOptions = {}): Promise<Reply<MyEnvView>> {
  return askCentre(path`/my-envs/${envId}`, options);
}

/** What the environment service says of the work it has done; not all of it each time. */
interface EnvWork {
  env?: {
    snapshot?: { id: string };
    vm?: PublicVm;
    restored?: { id: string; appVersion: string | null };
  };
}

/** Starting, deploying and the like take minutes, and go on when nobody waits any more. */
export function workOnEnvironment(
  envId: string,
  action: EnvAction,
  body: Record<string, unknown> = {},
  signal?: AbortSignal,
): Promise<Reply<EnvWork>> {
  return askCentre(path`/my-envs/${envId}/${action}`, { body, signal, timeoutMs: ENVIRONMENT_WORK_MS.page });
}

export function myEnvRequests(): Promise<Reply<{ requests: EnvRequest[] }>> {
  return askCentre('/my-env-requests');
}

/** Files a request, or sends an earlier one again. */
export function sendEnvRequest(draft: EnvRequestDraft, earlier?: string): Promise<Reply<{ request: EnvRequest }>> {
  return askCentre(earlier ? path`/my-env-requests/${earlier}/resubmit` : '/my-env-requests', { body: draft });
}

export function closeEnvRequest(id: string, how: 'cancel' | 'abandon'): Promise<Reply<{ request: EnvRequest }>> {
  return askCentre(path`/my-env-requests/${id}/${how}`, { body: {} });
}

/** The user's apps as the market knows them. */
export function myMarketApps(): Promise<Reply<MyAppsView>> {
  return askCentre('/my-apps', { timeoutMs: QUICK_MS });
}

/** What all environments of the project take, and what there is. */
export function environmentsOverview(): Promise<Reply<EnvOverview>> {
  return request(`${window.DAVUDOV_ENV_API ?? ''}/env/overview`, { timeoutMs: READ_MS, cache: 'no-store' });
}

/** Where an app runs, for whoever holds the environment service's token: the page's own server adds it, if it has one. */
export function appEnvironments(appId: string): Promise<Reply<{ vms: PublicVm[] }>> {
  return request(path`/env/vms?appId=${appId}`, { timeoutMs: READ_MS, cache: 'no-store' });
}

/** Which version of an app is online, and which one is for trying out. */
export function appRelease(appId: string, signal?: AbortSignal): Promise<Reply<AppReleaseView>> {
  return askMarket(path`/apps/${appId}/release`, { timeoutMs: QUICK_MS, signal });
}

/** The newest one first. */
export function appVersions(appId: string, signal?: AbortSignal): Promise<Reply<{ versions: VersionRow[] }>> {
  return askMarket(path`/versions?appId=${appId}`, { timeoutMs: READ_MS, signal });
}

async function askCentre<T>(place: string, options: RequestOptions = {}): Promise<Reply<T>> {
  const ask = async () => whole<T>(await askGateway(centre + place, { timeoutMs: READ_MS, ...options }));
  const centre = inBrowser ? `${MARKET}/center` : '/env';
  const reply = await ask();
  return reply.status === 401 && inBrowser && (await becomeDeveloper()) ? ask() : reply;
}

let becoming: Promise<boolean> | undefined;

/** Who is signed in at the market with an account is not yet signed in as the developer that it belongs to. */
function becomeDeveloper(): Promise<boolean> {
  becoming ??= request(`${MARKET}/dev/sso`, { method: 'POST', timeoutMs: READ_MS }).then(({ ok }) => {
    becoming = undefined;
    return ok;
  });
  return becoming;
}

async function askMarket<T>(place: string, options: RequestOptions): Promise<Reply<T>> {
  return whole(await request(MARKET + place, { cache: 'no-store', ...options }));
}

/** The market answers with the data itself, without a field around it. */
function whole<T>(reply: Reply<unknown>): Reply<T> {
  return (
    reply.ok && reply.body ? { ...reply, data: reply.body } : { ...reply, ok: false, data: undefined }
  ) as Reply<T>;
}
