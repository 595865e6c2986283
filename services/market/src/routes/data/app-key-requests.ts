/*
 * Takes a request for data from its filing to its decision. Filing, listing one's own and
 * withdrawing need a developer session; listing across developers, approving and rejecting need a
 * data approver. Requests are created and listed straight through the requests module, while
 * requestDecisions withdraws, approves, rejects and fills in the approvers' list. A developer may
 * file only for an app that is their own or that nobody owns.
 */
import { Refusal, textOf } from '#common';
import * as calls from '#contracts/app-keys';
import { isValidAppId } from '#contracts/manifest';
import type { PublicDev } from '#contracts/market-people';
import { answer, type RouteContext, type RouteSpec, serve } from '#server';
import * as requests from '../../app-key-requests.ts';
import { scopesHaveWrite, termsFrom } from '../../data/request-terms.ts';
import type { Parts } from '../../parts.ts';
import { ownerOf } from '../../store.ts';

const NOT_KEPT = { 'cache-control': 'no-store' };

/** Developers ask for the data that their apps need, and approvers decide. */
export function appKeyRequestRoutes({ settings, identities, backOffice, requestDecisions }: Parts): RouteSpec[] {
  const { dataRoot } = settings;

  // An administrator gets through requirePublisher too, but brings no dev that a request could be
  // filed for or filtered by, and is refused here. Callers pass both texts: signIn for a missing
  // session, developersOnly for an administrator.
  async function developerOf(ctx: RouteContext, signIn: string, developersOnly: string): Promise<PublicDev> {
    const publisher = await identities.requirePublisher(signIn)(ctx);
    if (publisher.actor === 'admin') throw new Refusal('dev_required', developersOnly);
    return publisher.dev;
  }

  const developer = {
    caller: (ctx: RouteContext) => developerOf(ctx, '请先登录开发者会话（/market/dev/）', '开发者接口只接受开发者会话'),
  };

  async function ownerFor(ctx: RouteContext, appId: string): Promise<PublicDev> {
    const dev = await developerOf(
      ctx,
      '请先登录开发者会话（/market/dev/），再申请数据授权',
      '数据授权申请只接受开发者会话；管理员请在后台「应用 KEY → 数据授权申请」审批',
    );
    const owner = await ownerOf(dataRoot, appId);
    // An app without an owner may be asked for by any developer; only one that belongs to somebody
    // else is refused.
    if (!owner || owner === dev.id) return dev;
    throw new Refusal('not_owner', `应用 ${appId} 属于其他开发者，只能给自己的应用申请`);
  }

  const approver = { caller: backOffice.requireDataApprover };
  // Decisions and log lines need some name, so an approver whose name is empty goes down as
  // market-admin.
  const nameOf = ({ name }: { name: string }) => name || 'market-admin';
  const listed = (found: ReturnType<typeof requests.list>) =>
    answer({ headers: NOT_KEPT, data: { count: found.length, requests: found } });

  return [
    serve(calls.fileKeyRequest, {}, async (ctx) => {
      const body = ctx.body ?? {};
      const appId = textOf(body.appId);
      if (!isValidAppId(appId)) throw new Refusal('bad_app_id', 'appId 需为小写字母开头、只含 a-z0-9-，长度 2–39');
      // Ownership depends on the appId in the body, so the caller is settled here and not in the
      // route's spec. A malformed appId is therefore refused before the session is looked at.
      const dev = await ownerFor(ctx, appId);
      const who = { devId: dev.id, requester: dev.name || dev.email || dev.id };
      const asked = await requests.create(dataRoot, { appId, ...who, ...termsFrom(body) });
      const { id, days, dataScopes } = asked.request;
      // When create reports an existing request, the reply is still 201 and carries that request,
      // but no second filing is logged.
      if (!asked.existing) {
        const write = scopesHaveWrite(dataScopes);
        console.log(`[market] 数据授权申请 ${id} app=${appId} dev=${dev.id} days=${days} write=${write}`);
      }
      return answer({ status: 201, headers: NOT_KEPT, data: asked });
    }),
    serve(calls.ownKeyRequests, developer, ({ caller, query }) =>
      listed(requests.list(dataRoot, { devId: caller.id, appId: query.appId })),
    ),
    serve(calls.withdrawKeyRequest, developer, async ({ caller, params }) => {
      const request = await requestDecisions.withdraw(params.id, caller);
      console.log(`[market] 撤回数据授权申请 ${request.id} dev=${caller.id}`);
      return { request };
    }),
    serve(calls.listKeyRequests, approver, async ({ query: { appId, status } }) => {
      // The query's all is turned into an empty status before it reaches list; other values go
      // through as they are.
      const found = requests.list(dataRoot, { appId, status: status === 'all' ? '' : status });
      return listed(await requestDecisions.inFull(found));
    }),
    serve(calls.approveKeyRequest, approver, async ({ caller, params, body }) => {
      const actor = nameOf(caller);
      // The same actor goes into the decision and into the log line, so the two can be matched
      // later.
      const request = await requestDecisions.approve(params.id, actor, body?.kept);
      const { id, appId, keyId } = request;
      console.log(`[market] 批准数据授权申请 ${id} app=${appId} keyId=${keyId} by=${actor}`);
      return answer({ headers: NOT_KEPT, data: { request, keyId } });
    }),
    serve(calls.rejectKeyRequest, approver, async ({ caller, params, body }) => {
      const actor = nameOf(caller);
      const request = await requestDecisions.reject(params.id, actor, body?.reason);
      console.log(`[market] 驳回数据授权申请 ${request.id} app=${request.appId} by=${actor}`);
      return { request };
    }),
  ];
}
