import type { Call } from '#contracts/call';
import { ENVIRONMENT_WORK_MS } from '#contracts/environment-work';
import * as calls from '#contracts/market-environments';
import { askMarket } from './market.ts';

/** Work on environments takes its turn, and minutes. */
const WORK = { timeoutMs: ENVIRONMENT_WORK_MS.page };

/** For all environments, also where somebody is the developer of some. */
const forAll = <Sent, Given>(call: Call<Sent, Given>): Call<Sent, Given> => ({
  ...call,
  path: `${call.path}?scope=all`,
});

export const listEnvironments = (signal: AbortSignal) => askMarket(calls.myEnvs, {}, { scope: 'all' }, { signal });
export const workOn = (envId: string, action: calls.EnvAction) =>
  askMarket(forAll(calls.workOnEnv), { envId, action }, action === 'delete' ? { confirm: true } : {}, WORK);
export const backfillOwners = () => askMarket(forAll(calls.backfillOwners), {}, null, WORK);

export const listRequests = (signal: AbortSignal) =>
  askMarket(calls.envRequestQueue, {}, { status: 'all' }, { signal });
/** An approval makes the environment at once. */
export const approveRequest = (id: string) => askMarket(calls.approveEnvRequest, { id }, null, WORK);
export const rejectRequest = (id: string, reason: string) => askMarket(calls.rejectEnvRequest, { id }, { reason });
