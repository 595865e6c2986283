/*
 * Answers the environment routes of the market. Each handler first turns the caller into a
 * `Scope`, from the developer cookie or else from the account. Lists and actions then go to the
 * environment service, with its rows filtered by that scope. Requests for new environments stay in
 * a local array, where their owners move them from status to status without the service being
 * asked.
 */
import { asRecord, type FetchResult, newId, Refusal, recordsIn, textOf, transfer } from '#common';
import { answer, type RouteContext, type RouteSpec, route } from '#server';
import type { EnvironmentsDouble } from '../environments.ts';
import type { MarketIdentities } from './keys.ts';

/** Whose environments somebody may see and change. */
interface Scope {
  /**
   * Prefixed with `dev:` or `user:`, so requests made by one email in its two roles stay apart.
   */
  actor: string;
  /** Empty for those who see all. */
  owner: string;
  canWrite: boolean;
}

const CENTER = '/market/api/v1/center';
const ACTIONS = ['start', 'stop', 'snapshot', 'rollback', 'deploy', 'delete'];

/** The market's half of environments: it knows people, and asks the environment service in their place. */
export function marketEnvironments(who: MarketIdentities, environments: EnvironmentsDouble | undefined): RouteSpec[] {
  // Shared by the request routes below; entries are changed in place and never removed.
  const requests: Record<string, unknown>[] = [];

  function scopeOf(ctx: RouteContext): Scope {
    // The cookie's presence alone picks the developer's way. If its session has ended,
    // `who.developer` refuses, and the account token isn't tried instead.
    if (/qz_dev=/.test(ctx.req.headers.cookie ?? '')) {
      const email = who.developer(ctx);
      return { actor: `dev:${email}`, owner: email, canWrite: true };
    }
    // An account without `env` counts as `none` and is refused; a `viewer` gets through with
    // `canWrite` false.
    const { email, env = 'none' } = who.account(ctx);
    if (env === 'none') throw new Refusal('login_required', '请先登录（开发者 /market/dev/，管理员 /env/admin/login）');
    return { actor: `user:${email}`, owner: '', canWrite: env === 'admin' };
  }

  async function ask(method: string, path: string, body?: unknown): Promise<FetchResult> {
    if (!environments) throw new Refusal('env_not_configured', '环境服务未配置（MARKET_ENV_BASE）');
    const headers = { 'x-env-token': environments.token };
    // The service's paths start with `/env`, so `/vms` is asked for as `<url>/env/vms`. The limit
    // of 600,000 ms is ten minutes.
    return transfer(`${environments.url}/env${path}`, { method, headers, body, silenceMs: 600_000 });
  }

  async function visible(scope: Scope) {
    const reply = await ask('GET', '/vms');
    if (!reply.ok) throw new Refusal('env_unreachable', '环境服务不可达，暂不能读取环境');
    // The service's `id` goes out as `envId`; the other fields stay as they are.
    const rows = recordsIn(reply.json.data.vms).map(
      ({ id, ...vm }) => ({ envId: id, ...vm }) as Record<string, unknown>,
    );
    // An empty `owner` lets every row pass. Otherwise the row's own `ownerId` decides, and the
    // app's owner counts only where `ownerId` is null or missing: a row without it is shown to
    // whoever owns its `appId`.
    return rows.filter(({ ownerId, appId }) => !scope.owner || (ownerId ?? who.ownerOf(textOf(appId))) === scope.owner);
  }

  async function one(ctx: RouteContext, scope: Scope) {
    // Searches only what the scope may see, so somebody else's environment is refused exactly like
    // one that doesn't exist.
    const found = (await visible(scope)).find(({ envId }) => envId === ctx.params.envId);
    if (found) return found;
    throw new Refusal('env_not_found', '环境不存在');
  }

  async function act(ctx: RouteContext) {
    const scope = scopeOf(ctx);
    const action = ctx.params.action!;
    // The action becomes part of the service's path below, so only listed names get that far.
    if (!ACTIONS.includes(action)) throw new Refusal('unknown_action', `未知操作：${action}`);
    if (!scope.canWrite) throw new Refusal('env_readonly', '当前账号只能查看环境');
    const { envId } = await one(ctx, scope);
    // Asked only of developers, whose `owner` is set; an admin deletes without it. Only the
    // boolean `true` confirms, not the string "true".
    if (action === 'delete' && scope.owner && ctx.body?.confirm !== true) {
      throw new Refusal('confirm_required', '删除环境需要二次确认（confirm: true）');
    }
    // Deleting has its own method and no body; `stop` on `e1` becomes `POST /vms/e1/stop` with the
    // caller's body passed along.
    const reply = await (action === 'delete'
      ? ask('DELETE', `/vms/${envId}`)
      : ask('POST', `/vms/${envId}/${action}`, asRecord(ctx.body)));
    if (reply.ok) return action === 'delete' ? { deleted: envId } : { action, env: reply.json.data };
    const { reason, message } = asRecord(reply.json);
    // A general `internal_error` is replaced by a code that names the action: a failed `stop`
    // answers `env_stop_failed`. Other reasons go through unchanged, as does the status, unless it
    // is 0, which becomes 502.
    const code = reason === 'internal_error' ? '' : textOf(reason);
    return answer({ status: reply.status || 502, body: { error: code || `env_${action}_failed`, message } });
  }

  function request(ctx: RouteContext) {
    const { actor } = scopeOf(ctx);
    const { name, appId, reason } = asRecord(ctx.body);
    if (!name) throw new Refusal('name_required', '请填写环境名称');
    if (textOf(reason).length < 6) throw new Refusal('reason_required', '请填写用途/申请理由（至少 6 个字）');
    const made = { id: newId('er_', 8), name, appId, reason, status: 'pending', requestedBy: actor };
    requests.push(made);
    return answer({ status: 201, data: { request: made } });
  }

  // Builds the handler for one change of status. `allowed` lists the statuses it may start from:
  // cancelling a request that is already cancelled is refused with `not_pending`. Only the actor
  // who made the request finds it.
  function decide(status: string, allowed: string[], refusal: string) {
    return (ctx: RouteContext) => {
      const { actor } = scopeOf(ctx);
      const found = requests.find(({ id, requestedBy }) => id === ctx.params.id && requestedBy === actor);
      if (!found) throw new Refusal('env_request_not_found', '申请单不存在');
      if (!allowed.includes(textOf(found.status))) throw new Refusal(refusal, `申请是 ${found.status} 状态`);
      // Changes the stored object itself, so the next listing shows the new status under the same
      // id.
      return { request: Object.assign(found, { status }) };
    };
  }

  return [
    route('GET', `${CENTER}/my-envs`, {}, async (ctx) => {
      const scope = scopeOf(ctx);
      const rows = await visible(scope);
      return { rows, summary: { total: rows.length }, canWrite: scope.canWrite };
    }),
    route('POST', `${CENTER}/my-envs`, {}, (ctx) => {
      // Nothing is created on this route: developers are told to seek approval, everybody else to
      // choose an app.
      if (scopeOf(ctx).owner) throw new Refusal('approval_required', '创建算力需要环境管理员审批');
      throw new Refusal('app_required', '必须选择所属应用');
    }),
    route('GET', `${CENTER}/my-envs/:envId`, {}, async (ctx) => ({ env: await one(ctx, scopeOf(ctx)), snapshots: [] })),
    route('POST', `${CENTER}/my-envs/:envId/:action`, {}, act),
    route('GET', `${CENTER}/my-apps`, {}, (ctx) => ({
      owner: who.developer(ctx),
      groups: { todo: [], doing: [], listed: [] },
    })),
    route('GET', `${CENTER}/my-env-requests`, {}, (ctx) => {
      const { actor } = scopeOf(ctx);
      return { requests: requests.filter(({ requestedBy }) => requestedBy === actor) };
    }),
    route('POST', `${CENTER}/my-env-requests`, {}, request),
    route('POST', `${CENTER}/my-env-requests/:id/cancel`, {}, decide('cancelled', ['pending'], 'not_pending')),
    route(
      'POST',
      `${CENTER}/my-env-requests/:id/resubmit`,
      {},
      decide('pending', ['rejected', 'cancelled'], 'not_resubmittable'),
    ),
    route(
      'POST',
      `${CENTER}/my-env-requests/:id/abandon`,
      {},
      decide('abandoned', ['rejected', 'cancelled'], 'not_abandonable'),
    ),
  ];
}
