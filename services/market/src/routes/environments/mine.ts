/*
 * Answers the market's calls for listing, creating, changing and deleting environments, and for
 * filling in their owners. The caller is identified before a handler runs but may be null, so the
 * handlers refuse for themselves, mostly through `signedIn` and `writer`. The work itself is done
 * by `envScope`, which receives the identity and decides from it. A closing route tells a wrong
 * method from an unknown address.
 */
import { asRecord, Refusal } from '#common';
import * as calls from '#contracts/market-environments';
import {
  answer,
  RelayedRefusal,
  type RouteContext,
  type RouteSpec,
  readJsonBody,
  requestedUrl,
  route,
  serve,
} from '#server';
import { audit } from '../../audit.ts';
import { replyHeaders, serviceForm } from '../../entrance.ts';
import { isEnvAction } from '../../environments/scope/actions.ts';
import type { EnvScopeIdentity } from '../../environments/scope/identity.ts';
import type { Parts } from '../../parts.ts';

const MOST_BYTES = 1 << 20;
const SIGN_IN = '请先登录';

/** Developers see and change the environments of their apps; those who look after environments, all of them. */
export function myEnvironmentRoutes({ settings, envScope }: Parts): RouteSpec[] {
  const { dataRoot, corsOrigin } = settings;
  const headers = { ...replyHeaders(corsOrigin), 'cache-control': 'no-store' };
  // `headers` stands last and so replaces any the service form brings.
  const envelope = { ...serviceForm(corsOrigin), headers };
  const common = {
    envelope,
    // the back office asks for all: whoever works there may be a developer too
    caller: (ctx: RouteContext) => envScope.identity(ctx, ctx.query.scope === 'all'),
  };
  /** The body is read by the handler, for these routes say themselves what is wrong with one. */
  const changing = { ...common, body: 'stream' as const };

  return [
    serve(calls.myEnvs, common, ({ caller }) =>
      envScope.list(signedIn(caller, '请先登录（开发者 /market/dev/，管理员 /env/admin/login）')),
    ),
    route('POST', calls.myEnvs.path, changing, async ({ req, caller }) => {
      // Refused before the body is read. Somebody signed out has no role, passes this test and is
      // refused by `writer` below.
      if (caller?.role === 'dev') throw new Refusal('approval_required', NEEDS_APPROVAL);
      const body = await bodyOf(req);
      const env = await envScope.create(writer(caller), body);
      return answer({ status: 201, data: { env } });
    }),
    serve(calls.myEnv, common, ({ caller, params }) => envScope.one(signedIn(caller), params.envId)),
    serve(
      calls.workOnEnv,
      { ...changing, when: ({ params }) => /^[a-z]+$/.test(params.action!) },
      async ({ req, caller, params }) => {
        // Refusals come in this order: a bad body, no sign-in, an unknown action, a read-only
        // account.
        const body = await bodyOf(req);
        const { envId, action } = params;
        const who = signedIn(caller);
        if (!isEnvAction(action)) throw new Refusal('unknown_action', `未知操作：${action}`);
        const done = await envScope.act(writer(who), envId, action, body);
        // After a deletion there is no environment to show, so its id is returned.
        return action === 'delete' ? { deleted: envId } : { action, env: done };
      },
    ),
    serve(calls.backfillOwners, { ...changing, statuses: { admin_required: 403 } }, async (ctx) => {
      // The content isn't used, but a body that is too large or not JSON still stops the backfill
      // here.
      await bodyOf(ctx.req);
      // A caller who isn't signed in gets this same reason, through the optional chaining.
      if (!ctx.caller?.prodAllowed) throw new Refusal('admin_required', '只有管理员可以执行回填');
      const { dryRun: tried } = ctx.query as { dryRun?: string };
      // Just the string `1` asks for a trial: `dryRun=true`, or no value, carries the backfill
      // out.
      const dryRun = tried === '1';
      const result = await envScope.backfillOwners({ dryRun });
      if (!result.ok) throw new RelayedRefusal(502, result.reason, '环境服务不可达，回填未执行');
      // `changed` goes into the reply alone, while the audit entry keeps the rest. Trials are
      // audited too, marked by `dryRun`.
      const { changed, ...counts } = result;
      const detail = { ...counts, dryRun };
      audit(dataRoot, { actor: 'admin', action: 'env.owner.backfill', target: 'env:all', detail });
      return { ...detail, changed };
    }),
    route('*', /^\/market\/api\/v1\/center\/(my-envs(\/|$)|envs\/backfill$)/, { envelope, body: 'none' }, (ctx) => {
      const { pathname } = requestedUrl(ctx.req)!;
      throw KNOWN.test(pathname)
        ? new Refusal('method_not_allowed', `该路径不支持 ${ctx.req.method}`)
        : new Refusal('not_found', `未映射路径：${pathname}`);
    }),
  ];
}

/**
 * Used to choose the refusal: `my-envs/e1/start` with a wrong method is `method_not_allowed`,
 * while `my-envs/e1/Start`, `my-envs/e1/start/x` and `my-envs/` are `not_found`. It has to follow
 * the paths of the routes above.
 */
const KNOWN = /^\/market\/api\/v1\/center\/(my-envs(\/[^/]+(\/[a-z]+)?)?|envs\/backfill)$/;
const NEEDS_APPROVAL = '创建算力需要环境管理员审批：请在「我的算力 → 申请环境」提交申请，管理员通过后环境会自动出现';

function signedIn(who: EnvScopeIdentity | null, message = SIGN_IN): EnvScopeIdentity {
  if (!who) throw new Refusal('login_required', message);
  return who;
}

/**
 * Signing in is checked before the right to write, so that a null caller hears `login_required`
 * and not that the account is read-only.
 */
function writer(caller: EnvScopeIdentity | null): EnvScopeIdentity {
  const who = signedIn(caller);
  if (!who.canWrite) throw new Refusal('env_readonly', '当前账号只能查看环境');
  return who;
}

/**
 * Any failure but the size is reported as bad JSON. The limit in the message repeats `MOST_BYTES`,
 * so the two must change together.
 */
async function bodyOf(req: RouteContext['req']): Promise<Record<string, unknown>> {
  const body = await readJsonBody(req, MOST_BYTES);
  if (body.ok) return asRecord(body.value);
  throw body.error === 'too_large'
    ? new Refusal('payload_too_large', '请求体过大（上限 1 MB）')
    : new Refusal('bad_json', '请求体不是合法 JSON');
}
