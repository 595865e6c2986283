/*
 * Asks the data service for a development key on behalf of signed-in accounts, and for its list of
 * requests and decisions on them on behalf of approvers. A route that asks first makes sure that
 * the channel is configured, then sends a single call. The key's reply is rebuilt field by field;
 * the other replies pass through asItCame. One route asks nothing and tells approvers who they
 * are.
 */
import { asRecord, Refusal, textOf } from '#common';
import * as calls from '#contracts/app-keys';
import type { ServiceReply } from '#contracts/ask-service';
import * as data from '#contracts/data-service';
import { answer, type RouteSpec, serve } from '#server';
import type { Parts } from '../../parts.ts';

/** What accounts and approvers get from the data service, whose administrator the market is. */
export function dataServiceRoutes({ identities, backOffice, dataChannel }: Parts): RouteSpec[] {
  const account = identities.requireAccount('请先登录Tarnello 账号');
  const approver = { caller: backOffice.requireDataApprover };

  return [
    serve(data.marketBaseKey, { caller: account }, async () => {
      dataChannel.requireConfigured();
      const reply = await dataChannel.ask(data.baseKey);
      // A reply that is ok but holds no key counts as a failure too. The service's own message is
      // preferred to the general text.
      if (!reply.ok || !reply.data.key) {
        throw new Refusal('data_key_failed', textOf(reply.json?.message) || '数据服务未返回开发 KEY');
      }
      const { environmentId, kind, access, key } = reply.data;
      // Only these four fields go on to the account. An empty kind is told as dev and an empty
      // access as read.
      const told = { environmentId, kind: kind || 'dev', access: access || 'read', key };
      return answer({ headers: { 'cache-control': 'no-store' }, data: told });
    }),
    serve(data.dataApprover, approver, ({ caller }) => {
      const { name, actor, roleLabel, level, admin } = caller;
      return { actor: { name: name || actor, roleLabel, level, admin } };
    }),
    serve(calls.listDataRequests, approver, async () => {
      dataChannel.requireConfigured();
      return asItCame(await dataChannel.ask(data.listRequests));
    }),
    serve(calls.approveDataRequest, approver, async ({ params, caller }) => {
      dataChannel.requireConfigured();
      const actor = caller.name || caller.actor;
      return asItCame(await dataChannel.ask(data.approveRequest, { id: params.id }, { actor }));
    }),
    serve(calls.rejectDataRequest, approver, async ({ params, caller, body }) => {
      dataChannel.requireConfigured();
      const reason = textOf(body?.reason);
      // Both limits are checked before the service is asked: a reason of one character is refused,
      // one of 2 or of 200 passes.
      if (reason.length < 2) throw new Refusal('reason_required', '驳回必须填写原因');
      if (reason.length > 200) throw new Refusal('reason_too_long', '驳回原因最多 200 字');
      const actor = caller.name || caller.actor;
      return asItCame(await dataChannel.ask(data.rejectRequest, { id: params.id }, { actor, reason }));
    }),
  ];
}

/** The data service's own words, whether it did what it was asked for or not; anybody else's are no decision. */
function asItCame({ status, json }: ServiceReply<unknown>) {
  // A code in the body marks the service's own format. A 409 with a code goes on as a 409, while a
  // 200 without one becomes data_unreachable.
  if (asRecord(json).code === undefined)
    throw new Refusal('data_unreachable', `数据服务不可达：HTTP ${status} 的回复不是它的格式`);
  return answer({ status, body: json });
}
