/*
 * Confirms one decision on a data request and sends it. Approval and rejection share the dialog,
 * but a rejection also asks for a reason. The caller learns two things apart: whether the decision
 * went through, and whether the market was asked at all.
 */
import { html } from 'lit';
import { type DataRequest, NO_END } from '#contracts/data-service';
import { formDialog, toastFor } from '#kit';
import { approveDataRequest, rejectDataRequest } from '../calls/keys.ts';
import { whyNot } from '../calls/market.ts';
import { categoryText, type Decision, daysText, systemText } from './detail.ts';

const toast = toastFor(4600);

/** Asks before a request is decided, and for the reason of a rejection. `sent`: the market was asked, whatever came of it. */
export async function askDecision(request: DataRequest, decision: Decision): Promise<{ done: boolean; sent: boolean }> {
  const { id } = request;
  const approves = decision === 'approve';
  let sent = false;
  const text = approves
    ? `通过后将向数据服务写入授权台账：子系统「${systemText(request)}」/ 数据类别「${categoryText(request)}」，只读，期限 ${daysText(request)}。授权立即生效并写审计。${NO_END}`
    : '驳回后不写授权台账，申请单状态变为「已驳回」，申请人需要重新提交。本操作会写审计。';
  const reason = {
    name: 'reason',
    label: '驳回原因（必填，会展示给申请人）',
    kind: 'area',
    required: '不能为空',
    wide: true,
  } as const;
  const answer = await formDialog({
    title: approves ? '确认通过数据申请' : '确认驳回数据申请',
    subtitle: id,
    fields: approves ? [] : [reason],
    note: () => html`<p>${text}</p>`,
    submit: [{ id: decision, label: approves ? '确认通过' : '确认驳回', danger: !approves }],
    async send(values) {
      // Set before the call, so that a refused or failed attempt counts too. Closing the dialog
      // after a refusal gives `done: false, sent: true`.
      sent = true;
      // An approval has no fields, hence the default.
      const { reason = '' } = values as { reason?: string };
      const reply = await (approves ? approveDataRequest(id) : rejectDataRequest(id, reason));
      if (reply.ok) return;
      const fault = whyNot(reply, '操作失败');
      // The fault is shown as a toast and also returned, which tells the form that the decision
      // failed.
      toast(fault, 'bad');
      return fault;
    },
  });
  if (answer) toast(approves ? '已通过，授权台账已更新' : '已驳回', 'ok');
  return { done: answer !== null, sent };
}
