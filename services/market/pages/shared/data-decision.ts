import type { DataRequest } from '#contracts/data-service';
import type { Reply, RequestOptions } from '#kit';
import { dataRequestRows } from './data-access.ts';
import { REQUEST_STATUS_LABEL, textOf } from './labels.ts';

/** The days that somebody asks for are no end: the data service keeps what was granted until it is revoked. */
export const NO_END = '授权不会自动到期，需要时请收回。';

export type Decision = 'approve' | 'reject';

/** Asks the market in the name of whoever decides, with a path below its API. */
type Ask = (path: string, options?: RequestOptions) => Promise<Reply<unknown>>;

/** The data service decides as often as it is asked; what somebody else has decided meanwhile must stand. */
export async function decide(ask: Ask, id: string, decision: Decision, body: object = {}): Promise<Reply<unknown>> {
  const list = await ask('data-requests');
  if (!list.ok) return list;
  const now = dataRequestRows<DataRequest>(list).find((request) => request.id === id);
  if (now && now.status !== 'pending') {
    const message = `${now.decidedBy || '其他人'} 已处理这张申请单（${textOf(REQUEST_STATUS_LABEL, now.status)}）`;
    return { ...list, ok: false, data: undefined, message };
  }
  return ask(`data-requests/${encodeURIComponent(id)}/${decision}`, { body });
}
