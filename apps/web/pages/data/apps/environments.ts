import { type Call, type PathValues, requestOf } from '#contracts/call';
import type { deployToVm } from '#contracts/environment-releases';
import { ENVIRONMENT_WORK_MS } from '#contracts/environment-work';
import { envOverview, listVms, type rollBackVm, type snapshotVm } from '#contracts/environments';
import { listVersions } from '#contracts/market-apps';
import { myApps } from '#contracts/market-center-views';
import * as calls from '#contracts/market-environments';
import { enterAsDeveloper } from '#contracts/market-people';
import * as releases from '#contracts/market-releases';
import { type Reply, type RequestOptions, request, wholeReply } from '#kit';
import { askGateway } from '../gateway.ts';
import { askMarket } from '../market.ts';

declare global {
  interface Window {
    /** Where the environment service's overview is, when not on the page's own origin. */
    DAVUDOV_ENV_API?: string;
  }
}

const READ_MS = 12_000;
const QUICK_MS = 5000;

/** The gateway signs in at the market by itself. In a browser the market is asked directly. */
let inBrowser = false;

export function askMarketDirectly(): void {
  inBrowser = true;
}

export const myEnvironments = () => askCentre(calls.myEnvs, {}, {});
export const myEnvironment = (envId: string, options?: Manner) => askCentre(calls.myEnv, { envId }, null, options);

/** What the environment service says of the work it has done; not all of it each time. */
interface EnvWork {
  env?: Partial<GivenBy<typeof snapshotVm> & GivenBy<typeof rollBackVm> & GivenBy<typeof deployToVm>>;
}

type GivenBy<Asked extends Call> = NonNullable<Asked['types']>['given'];

/** Starting, deploying and the like take minutes, and go on when nobody waits any more. */
export function workOnEnvironment(
  envId: string,
  action: calls.EnvAction,
  body: Record<string, unknown> = {},
  signal?: AbortSignal,
): Promise<Reply<EnvWork>> {
  const options = { signal, timeoutMs: ENVIRONMENT_WORK_MS.page };
  return askCentre(calls.workOnEnv, { envId, action }, body, options) as Promise<Reply<EnvWork>>;
}

export const myEnvRequests = () => askCentre(calls.myEnvRequests);

/** Files a request, or sends an earlier one again. */
export const sendEnvRequest = (draft: calls.EnvRequestDraft, earlier?: string) =>
  earlier ? askCentre(calls.resubmitEnvRequest, { id: earlier }, draft) : askCentre(calls.fileEnvRequest, {}, draft);
export const closeEnvRequest = (id: string, how: 'cancel' | 'abandon') =>
  askCentre(how === 'cancel' ? calls.cancelEnvRequest : calls.abandonEnvRequest, { id });

/** The user's apps as the market knows them. */
export const myMarketApps = () => askCentre(myApps, {}, null, { timeoutMs: QUICK_MS });

/** What all environments of the project take, and what there is. */
export const environmentsOverview = () => askEnvironments(envOverview, null, window.DAVUDOV_ENV_API);

/** Where an app runs, for whoever holds the environment service's token: the page's own server adds it, if it has one. */
export const appEnvironments = (appId: string) => askEnvironments(listVms, { appId });

/** Which version of an app is online, and which one is for trying out. */
export const appRelease = (appId: string, signal?: AbortSignal) =>
  askMarket(releases.appRelease, { appId }, null, { timeoutMs: QUICK_MS, signal });

/** The newest one first. */
export const appVersions = (appId: string, signal?: AbortSignal) =>
  askMarket(listVersions, {}, { appId }, { timeoutMs: READ_MS, signal });

function askEnvironments<Sent, Given>(call: Call<Sent, Given>, sent: Sent, base = ''): Promise<Reply<Given>> {
  return request(base + requestOf(call, {}, sent).address, { timeoutMs: READ_MS, cache: 'no-store' });
}

type Manner = Pick<RequestOptions, 'timeoutMs' | 'signal'>;

async function askCentre<Sent, Given>(
  call: Call<Sent, Given>,
  values?: PathValues,
  sent?: Sent,
  manner?: Manner,
): Promise<Reply<Given>> {
  const target = inBrowser ? call : calls.throughGateway(call);
  const ask = async () => wholeReply(await askGateway(target, values, sent, { timeoutMs: READ_MS, ...manner }));
  const reply = await ask();
  if (reply.status !== 401 || !inBrowser) return reply;
  const entered = await becomeDeveloper();
  if (entered.ok) return ask();
  return entered.status === 403 ? { ...entered, data: undefined } : reply; // no sign-in gives an account this right
}

let becoming: ReturnType<typeof enter> | undefined;

/** Who is signed in at the market with an account is not yet signed in as the developer that it belongs to. */
function becomeDeveloper(): ReturnType<typeof enter> {
  becoming ??= enter().finally(() => {
    becoming = undefined;
  });
  return becoming;
}

const enter = () => askMarket(enterAsDeveloper, {}, null, { timeoutMs: READ_MS });
