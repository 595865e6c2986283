import { asRecord, parseJson, Refusal } from '#common';
import { FROM_AN_APP } from '#contracts/app-pages';
import { ENVIRONMENT_WORK_MS } from '#contracts/environment-work';
import { answer, type RouteSpec, redirect, requestedUrl, route } from '#server';
import type { Parts } from '../../parts.ts';
import type { Asked } from '../../people/identities.ts';
import { serviceTokenHeaders } from '../../settings.ts';
import {
  fetchPage,
  passOn,
  refusedFor,
  relayWhole,
  requireBase,
  requireMethod,
  smallBody,
  type Target,
  unreachable,
} from './upstream.ts';

const READ_MS = 30_000;
/** So many environments get their time when a plan names none. */
const PLAN_SIZE = 20;

/** The way to the environment service, which knows machines alone: who may do what is decided here. */
export function environmentDoor({ settings, backOffice }: Parts): RouteSpec[] {
  const target: Target = {
    ...settings.env,
    name: 'env',
    logLine: '环境管理',
    notConfigured: () => new Refusal('env_not_configured', '应用市场未配置 MARKET_ENV_BASE，无法代理环境后台'),
    unreachable: () => new Refusal('env_unreachable', '环境管理服务不可达（检查 MARKET_ENV_BASE）'),
  };

  /** A pass in the browser decides before any account, an administrator's included. */
  async function levelOf(asked: Asked): Promise<'viewer' | 'admin'> {
    const { payload } = backOffice.envPassIdentity(asked);
    if (payload) return payload.env;
    const operator = await backOffice.serviceIdentity(asked, 'env');
    if (operator === 'login_required') {
      const message = '请先登录应用市场账号（/market/user/）或控制台（/market/console/）';
      throw new Refusal('admin_required', message);
    }
    if (typeof operator === 'string') throw new Refusal(operator, '没有环境管理权限，请联系管理员分配');
    return operator.level;
  }

  async function requireOperator(asked: Asked): Promise<void> {
    const level = await levelOf(asked);
    const { method } = asked.req;
    if (level === 'viewer' && method !== 'GET' && method !== 'HEAD') {
      const message = '只读权限，不能执行环境写操作；需要写权限请联系管理员分配 services.env = admin';
      throw new Refusal('readonly', message);
    }
    requireBase(target);
    requireMethod(method);
  }

  return [
    // shown only inside the back office, whose page decides where to send whoever isn't signed in
    route('GET', /^\/env\/console\/?$/, {}, async (ctx) => {
      if (ctx.query.embed !== '1') return redirect('/env/admin/');
      const operator = await backOffice.serviceIdentity(ctx, 'env');
      if (operator === 'login_required') throw new Refusal(operator, '请先登录统一账号');
      if (typeof operator === 'string') throw new Refusal(operator, '当前账号没有环境管理权限');
      requireBase(target);
      const { status, text, type } = await fetchPage(target, '/env/console/');
      return answer({ status, headers: { 'content-type': type, 'cache-control': 'no-store' }, body: text });
    }),
    route('*', /^\/env\//, { body: 'stream', caller: requireOperator }, async (ctx) => {
      const { pathname, search } = requestedUrl(ctx.req)!;
      const body = await smallBody(ctx.req);
      const reply = await relayWhole(ctx, target, pathname + search, {
        body,
        headers: serviceTokenHeaders(target),
        limitMs: limitOf(ctx.req.method, pathname, body),
      });
      // a wrong setting of the market isn't the caller's fault, and must not look like an ended session
      if (refusedFor(reply, 'env_token_invalid')) throw unreachable(target, '代理被拒绝', 'MARKET_ENV_TOKEN');
      return passOn(reply, pathname.startsWith('/env/apps/') ? FROM_AN_APP : {});
    }),
  ];
}

/** A plan releases to one environment after another. */
function limitOf(method: string | undefined, pathname: string, body: Buffer): number {
  if (method === 'GET' || method === 'HEAD') return READ_MS;
  if (pathname !== '/env/release-plan') return ENVIRONMENT_WORK_MS.server;
  const { vmIds } = asRecord(parseJson(body.toString()));
  return ENVIRONMENT_WORK_MS.server * (Array.isArray(vmIds) && vmIds.length > 0 ? vmIds.length : PLAN_SIZE);
}
