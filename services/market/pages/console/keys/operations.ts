/*
 * Holds what an operator can do with a key that exists: show it again, look at its details, or
 * revoke it. Showing and revoking ask the service and turn a refusal into words, while the details
 * come from the record at hand. Issuing and the decisions on requests are passed on from here, so
 * callers have one place to import from.
 */
import { html, nothing } from 'lit';
import type { AppKeyRecord } from '#contracts/app-keys';
import { dayAndTime, dialog, facts, formDialog, toast } from '#kit';
import * as keys from '../../calls/keys.ts';
import { whyNot } from '../../calls/market.ts';
import { keyStateOf, scopeText } from '../../shared/data-access.ts';
import { keyKindLabel } from '../../shared/labels.ts';
import { keyStatusPill } from '../../shared/pills.ts';
import { showSecretModal } from './secret.ts';

export { openIssueKeyModal } from './issue.ts';
export { approveAppKeyRequest, rejectAppKeyRequest } from './requests.ts';

/** Shows a key that the market keeps once more. */
export async function revealAppKey(keyId: string): Promise<void> {
  // The record holds no key text, so it is fetched on each click. After a refusal no dialog opens.
  const reply = await keys.revealKey(keyId);
  if (!reply.ok) return toast(`查看失败：${whyNot(reply)}`, 'bad');
  toast('已显示明文（仅本次，请勿截图 / 外传）', 'warn');
  const note = '明文仅本次显示；关闭后如需再次查看，请重新点「查看」。';
  showSecretModal(keyId, reply.data.key, '应用 KEY 明文', note);
}

/** What is known of a key, but for the key itself. */
export function openKeyDetailModal(key: AppKeyRecord): void {
  const { keyId, appId, kind, label, revokeReason, dataScopes, apiScopes, createdAt, createdBy, expiresAt } = key;
  dialog({
    title: 'KEY 详情',
    subtitle: keyId,
    content: () =>
      facts([
        ['keyId', html`<code>${keyId}</code>`],
        ['应用', appId],
        ['类型', `${keyKindLabel(kind)}${label ? ` · ${label}` : ''}`],
        ['状态', html`${keyStatusPill(key)}${revokeReason ? html`<div class="hint">${revokeReason}</div>` : nothing}`],
        ['数据范围', scopeText(dataScopes)],
        ['接口白名单', apiScopes?.join('、')],
        ['创建', dayAndTime(createdAt)],
        ['创建人', createdBy],
        ['到期', expiresAt ? dayAndTime(expiresAt) : '长期'],
        ['吊销时间', dayAndTime(key.revokedAt)],
        ['来源', key.vaulted ? '市场 KEY 库（密文）' : '数据服务（明文不在市场库）'],
      ]),
  });
}

/** Ends a key for good. */
export async function openRevokeKeyModal({ keyId, appId }: AppKeyRecord): Promise<boolean> {
  // Counted before the dialog opens, so that the warning about other keys is there from the start.
  const others = await otherKeys(keyId, appId);
  const revoked = await formDialog({
    title: '吊销应用 KEY',
    subtitle: keyId,
    fields: [
      {
        name: 'reason',
        label: '吊销原因（必填）',
        kind: 'area',
        placeholder: '例如：KEY 泄露 / 应用下线 / 例行轮换',
        required: '请填写吊销原因',
        wide: true,
      },
      { name: 'known', label: '我已知晓：吊销后不可恢复，需要重新签发。', kind: 'tick', wide: true },
    ],
    note: () =>
      html`<p class="notice warn">吊销后该应用的所有 token 立即失效，且不可恢复；本操作会写入数据服务台账。${
        others ? `但应用还有 ${others} 把生效的 KEY，能用同样的数据：要停掉应用，请一并吊销。` : ''
      }</p>`,
    // The reason alone isn't enough; the box that admits there is no way back has to be ticked
    // too.
    ready: ({ known }) => known,
    submit: [{ id: 'revoke', label: '确认吊销', danger: true }],
    busy: '吊销中…',
    async send({ reason }) {
      const reply = await keys.revokeKey(keyId, reason);
      return reply.ok ? undefined : whyNot(reply);
    },
  });
  if (revoked) toast('已吊销，应用 token 已失效', 'ok');
  // Null means that nothing was revoked, and tells the caller that its list still holds.
  return revoked !== null;
}

/** How many keys the app goes on with: all of them open what it was granted last. */
async function otherKeys(keyId: string, appId: string): Promise<number> {
  // With two active keys and a revoked one, ending an active key gives 1. Without data the count
  // is 0 and the extra sentence is left out.
  const { data } = await keys.listKeys(AbortSignal.timeout(5000), appId);
  return data?.keys.filter((key) => key.keyId !== keyId && keyStateOf(key) === 'active').length ?? 0;
}
