/*
 * Carries out the decision on an app's request for data. Approving first spells out the scopes,
 * the term and what becomes of an existing grant, and reaches the service only after a
 * confirmation. Rejecting goes through a dialog that gets its texts and its sending function from
 * the caller, so it isn't tied to keys.
 */
import { html } from 'lit';
import type { AppKeyRequest } from '#contracts/app-keys';
import { confirm, formDialog, type Reply, toast } from '#kit';
import * as keys from '../../calls/keys.ts';
import { whyNot } from '../../calls/market.ts';
import { scopeText } from '../../shared/data-access.ts';
import { dayOf } from '../../shared/texts.ts';
import { tellOutcome } from '../outcome.ts';
import { scopeLines } from './scopes.ts';

/** Gives an app the data that its developer has asked for, and a key to it. */
export async function approveAppKeyRequest(request: AppKeyRequest): Promise<boolean> {
  const { dataScopes, kept, days } = request;
  const end = kept?.expiresAt ? `${dayOf(kept.expiresAt)} 到期` : '长期有效';
  const others = kept?.dataScopes.length ? html`：${scopeLines(kept.dataScopes)}` : '。';
  // Without an existing grant this is empty, and lit draws nothing for it.
  const more = kept && html`<br>应用现有的授权（${end}）也改为这个期限${others}`;
  // Where `days` is missing or 0 the text names 365 days, but the request itself is sent on
  // unchanged.
  const sure = await confirm({
    title: '确认通过数据授权申请',
    text: html`通过后将签发应用 KEY 并写入授权台账：${scopeLines(dataScopes)}；<br>期限 ${days || 365} 天。此操作会写入审计。${more}`,
    action: '通过并签发',
  });
  if (!sure) return false;
  const reply = await keys.approveKeyRequest(request);
  return tellOutcome(reply, `已通过并签发 ${reply.data?.keyId ?? ''}`, '批准失败');
}

export function rejectAppKeyRequest(request: AppKeyRequest): Promise<boolean> {
  return rejectWithReason({
    title: '驳回数据授权申请',
    label: '驳回原因（必填，会展示给开发者）',
    hint: `应用 ${request.appId} · 范围：${scopeText(request.dataScopes)}`,
    done: '已驳回数据授权申请',
    send: (reason) => keys.rejectKeyRequest(request.id, reason),
  });
}

interface Rejection extends Record<'title' | 'label' | 'hint' | 'done', string> {
  send: (reason: string) => Promise<Reply<unknown>>;
}

/** Asks why, and stays open with what was written when the service refuses. True once it was asked. */
export async function rejectWithReason({ title, label, hint, done, send }: Rejection): Promise<boolean> {
  let asked = false;
  const sent = await formDialog({
    title,
    fields: [{ name: 'reason', label, hint, kind: 'area', required: '不能为空', wide: true }],
    submit: [{ id: 'reject', label: '驳回', danger: true }],
    failed: '驳回失败',
    async send({ reason }) {
      // Set before the reply is known: a refusal still makes the result true even if the dialog is
      // then closed, whereas the toast needs a success.
      asked = true;
      const reply = await send(reason);
      return reply.ok ? undefined : whyNot(reply);
    },
  });
  if (sent) toast(done, 'ok');
  return asked;
}
