/*
 * Carries out the decision on a user's data request and answers true when it went through, which
 * callers take as the sign to load again. Approval asks for confirmation first; rejection asks for
 * a reason.
 */
import { type DataRequest, NO_END } from '#contracts/data-service';
import { confirm } from '#kit';
import * as keys from '../../calls/keys.ts';
import { DOMAIN_NAME, SYSTEM_NAME, textOf } from '../../shared/labels.ts';
import { rejectWithReason } from '../keys/requests.ts';
import { tellOutcome } from '../outcome.ts';

/** Lets an app read what a user has asked for. */
export async function approveDataRequest(request: DataRequest): Promise<boolean> {
  const { system, category, days } = request;
  // Names the scope in words, so that whoever confirms sees what will be granted.
  const scope = `子系统「${textOf(SYSTEM_NAME, system)}」/ 数据类别「${textOf(DOMAIN_NAME, category)}」`;
  const sure = await confirm({
    title: '确认通过数据申请',
    text: `通过后将向数据服务写入授权台账：${scope}，只读，期限 ${days || '—'} 天。授权立即生效并写审计。${NO_END}`,
    action: '确认通过',
  });
  // Nothing has been sent yet, so leaving the dialog changes nothing at the market.
  if (!sure) return false;
  return tellOutcome(await keys.approveDataRequest(request.id), '已通过，授权台账已更新', '通过失败');
}

export function rejectDataRequest(request: DataRequest): Promise<boolean> {
  return rejectWithReason({
    title: '驳回数据申请',
    label: '驳回原因（必填，会展示给申请人）',
    hint: `系统「${textOf(SYSTEM_NAME, request.system)}」/ 类别「${textOf(DOMAIN_NAME, request.category)}」`,
    done: '已驳回数据申请',
    // The reason comes from the dialog; the request itself is bound here.
    send: (reason) => keys.rejectDataRequest(request.id, reason),
  });
}
