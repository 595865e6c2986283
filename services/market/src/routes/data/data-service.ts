import { Refusal, textOf } from '#common';
import * as calls from '#contracts/app-keys';
import { answer, type RouteSpec, route, serve } from '#server';
import type { DataReply } from '../../data/channel.ts';
import type { Parts } from '../../parts.ts';

/** What accounts and approvers get from the data service, whose administrator the market is. */
export function dataServiceRoutes({ identities, backOffice, dataChannel }: Parts): RouteSpec[] {
  const account = identities.requireAccount('请先登录Tarnello 账号');
  const approver = { caller: backOffice.requireDataApprover };

  async function decide(id: string, decision: 'approve' | 'reject', body: { actor: string; reason?: string }) {
    const place = `/data/v1/requests/${encodeURIComponent(id)}/${decision}`;
    return asItCame(await dataChannel.dataAdminFetch(place, { method: 'POST', body }));
  }

  return [
    route('GET', '/market/api/v1/data/base-key', { caller: account }, async () => {
      dataChannel.requireConfigured();
      const reply = await dataChannel.dataAdminFetch('/data/v1/keys/base');
      const { environmentId, kind, access, key } = reply.data;
      if (reply.status !== 200 || !key) {
        throw new Refusal('data_key_failed', textOf(reply.json.message) || '数据服务未返回开发 KEY');
      }
      const data = { environmentId, kind: kind || 'dev', access: access || 'read', key };
      return answer({ headers: { 'cache-control': 'no-store' }, data });
    }),
    route('GET', '/market/api/v1/data-approval/me', approver, ({ caller }) => {
      const { name, actor, roleLabel, level, admin } = caller;
      return { actor: { name: name || actor, roleLabel, level, admin } };
    }),
    serve(calls.listDataRequests, approver, async () => {
      dataChannel.requireConfigured();
      return asItCame(await dataChannel.dataAdminFetch('/data/v1/requests'));
    }),
    serve(calls.approveDataRequest, approver, ({ params, caller }) => {
      dataChannel.requireConfigured();
      return decide(params.id, 'approve', { actor: caller.name || caller.actor });
    }),
    serve(calls.rejectDataRequest, approver, ({ params, caller, body }) => {
      dataChannel.requireConfigured();
      const reason = textOf(body?.reason);
      if (reason.length < 2) throw new Refusal('reason_required', '驳回必须填写原因');
      if (reason.length > 200) throw new Refusal('reason_too_long', '驳回原因最多 200 字');
      return decide(params.id, 'reject', { actor: caller.name || caller.actor, reason });
    }),
  ];
}

/** The data service's own words, whether it did what it was asked for or not; anybody else's are no decision. */
function asItCame({ status, json }: DataReply) {
  if (json.code === undefined)
    throw new Refusal('data_unreachable', `数据服务不可达：HTTP ${status} 的回复不是它的格式`);
  return answer({ status, body: json });
}
