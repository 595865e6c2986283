/*
 * Handles requests for new environments from both sides: people file, cancel, resubmit and abandon
 * them, and operators view the queue and approve or reject. Lists are read straight from the
 * stored records, while changes go through `envRequests`. Either way a record passes
 * `publicEnvRequest` before it leaves. The `caller` functions settle who is asking, and the
 * operators' handlers then check what that person may do. The operators' routes are registered
 * under two addresses.
 */
import { Refusal } from '#common';
import * as calls from '#contracts/market-environments';
import { ENV_REQUEST_STATUS_LABEL, type EnvRequestStatus } from '#contracts/market-environments';
import { answer, type RouteContext, type RouteSpec, requestedUrl, route, serve } from '#server';
import { loadEnvRequests, newest, publicEnvRequest, type StoredRequest } from '../../environments/requests/records.ts';
import { envRequestVisibleTo, type Requester } from '../../environments/requests/requester.ts';
import type { Parts } from '../../parts.ts';

export function envRequestRoutes({ settings, envRequests }: Parts): RouteSpec[] {
  const { dataRoot } = settings;

  // Sign-in is all this asks; read-only accounts pass and can still see their list.
  const requester = async (ctx: RouteContext): Promise<Requester> => {
    const who = await envRequests.identity(ctx);
    if (!who) throw new Refusal('login_required', '请先用开发者账号登录（与应用市场同一账号）');
    return who;
  };
  // Makes the route options for a change, with the message a read-only account gets. The check
  // runs as `caller`, ahead of the handler.
  const writer = (readonly: string) => ({
    caller: async (ctx: RouteContext) => {
      const who = await requester(ctx);
      if (!who.canWrite) throw new Refusal('env_readonly', readonly);
      return who;
    },
  });
  // The same lookup as `requester` with another reason on failure. It doesn't check for an
  // operator's role: a developer passes, so each handler behind it has to test `kind` or
  // `canDecide`.
  const operator = async (ctx: RouteContext): Promise<Requester> => {
    const who = await envRequests.identity(ctx);
    if (!who) throw new Refusal('admin_required', '请先用环境管理员账号登录');
    return who;
  };
  // Both conflicts answer 409: the request, or the app it names, is no longer in the state the
  // decision relies on.
  const deciding = { caller: operator, statuses: { already_decided: 409, app_not_found: 409 } };
  // Takes the promise itself, so a refusal from `envRequests` passes through and reaches the
  // server unchanged.
  const shown = async (changed: Promise<StoredRequest>) => ({ request: publicEnvRequest(await changed) });

  return [
    serve(calls.myEnvRequests, { caller: requester }, ({ caller }) => {
      // Filtered before counting, so `pending` and `count` cover just what this caller may see.
      const requests = newest(loadEnvRequests(dataRoot)).filter((one) => envRequestVisibleTo(one, caller));
      const { kind: role, canWrite, canDecide } = caller;
      const pending = requests.filter(({ status }) => status === 'pending').length;
      return { role, canWrite, canDecide, pending, count: requests.length, requests: requests.map(publicEnvRequest) };
    }),
    serve(calls.fileEnvRequest, writer('只读账号不能申请环境'), async ({ caller, body }) =>
      answer({ status: 201, data: await shown(envRequests.create(caller, body ?? {})) }),
    ),
    serve(calls.cancelEnvRequest, writer('只读账号不能撤回申请'), ({ caller, params }) =>
      shown(envRequests.cancel(caller, params.id)),
    ),
    serve(calls.resubmitEnvRequest, writer('只读账号不能修改申请'), ({ caller, params, body }) =>
      shown(envRequests.resubmit(caller, params.id, body ?? {})),
    ),
    serve(calls.abandonEnvRequest, writer('只读账号不能废弃申请'), ({ caller, params, body }) =>
      shown(envRequests.abandon(caller, params.id, body ?? {})),
    ),
    ...alsoForPrograms(
      serve(calls.envRequestQueue, { caller: operator }, ({ caller, query }) => {
        if (caller.kind === 'dev') return forbidden('只有环境管理员可以查看全部申请');
        const all = newest(loadEnvRequests(dataRoot));
        // ` Pending ` becomes `pending`; an absent or blank value becomes `all`.
        const status = (query.status ?? '').trim().toLowerCase() || 'all';
        // A word that isn't a status selects all requests, and the reply still names the word
        // asked for. `Object.hasOwn` keeps inherited names such as `constructor` from passing as a
        // status.
        const wanted = Object.hasOwn(ENV_REQUEST_STATUS_LABEL, status)
          ? all.filter((one) => one.status === status)
          : all;
        // `counts` below is taken from all requests and `count` from the selected ones, so the
        // totals per status stay the same whichever filter is set.
        const { kind: role, canDecide } = caller;
        return {
          status,
          canDecide,
          role,
          counts: countsOf(all),
          count: wanted.length,
          rows: wanted.map(publicEnvRequest),
        };
      }),
      serve(calls.approveEnvRequest, deciding, async ({ caller, params }) => {
        // Returned, not thrown, so nothing may follow that changes a record; `approve` must stay
        // behind this test.
        if (!caller.canDecide) return forbidden(MAY_NOT_DECIDE);
        const { request, env } = await envRequests.approve(caller, params.id);
        return { request: publicEnvRequest(request), env };
      }),
      serve(calls.rejectEnvRequest, deciding, async ({ caller, params, body }) =>
        caller.canDecide ? shown(envRequests.reject(caller, params.id, body ?? {})) : forbidden(MAY_NOT_DECIDE),
      ),
    ),
    // what lies below the back office would else be asked of the environment service, and the rest of the center
    route(
      '*',
      /^\/(env\/admin\/api\/|market\/api\/v1\/(center\/my-)?)env-requests(\/|$)/,
      { body: 'none' },
      ({ req }) => {
        // Reached by what the routes above leave over under `/env/admin/api/env-requests`,
        // `/market/api/v1/env-requests` and `/market/api/v1/center/my-env-requests`. It must stay
        // last, since it matches their addresses too.
        throw new Refusal('not_found', `未映射路径：${req.method} ${requestedUrl(req)!.pathname}`);
      },
    ),
  ];
}

const MAY_NOT_DECIDE = '只读账号不能审批环境申请';

/** The back office's routes under the market's own path too. */
function alsoForPrograms(...routes: RouteSpec[]): RouteSpec[] {
  // `/env/admin/api/env-requests` is joined by `/market/api/v1/env-requests`, with the same
  // handler, caller check and statuses. Pass just routes whose path is a string with that prefix:
  // without it the copy would repeat the same address.
  return routes.flatMap((route) => [
    route,
    { ...route, path: String(route.path).replace('/env/admin/api/', '/market/api/v1/') },
  ]);
}

/** Somebody who is signed in and may not: signing in again, as the same reason asks of others, would change nothing. */
function forbidden(message: string) {
  // Has the shape of the market's refusals, the reason under `error`, but sets its status here.
  return answer({ status: 403, body: { error: 'admin_required', message } });
}

/**
 * Starts from the known statuses, not from the records, so a status without requests is present
 * with 0. Three requests of which two are pending give `total` 3 and `pending` 2.
 */
function countsOf(requests: StoredRequest[]): Record<EnvRequestStatus | 'total', number> {
  const statuses = Object.keys(ENV_REQUEST_STATUS_LABEL) as EnvRequestStatus[];
  const counts = statuses.map((status) => [status, requests.filter((one) => one.status === status).length]);
  return { total: requests.length, ...Object.fromEntries(counts) };
}
