import { type FetchOptions, type FetchResult, fetchJson } from '#common/fetch';
import { isRecord } from '#common/text';
import { type TransferOptions, transfer } from '#common/transfer';
import { type Call, type PathValues, requestOf } from './call.ts';

/** A time limit for the whole reply, or one for silence where the work may take long. */
type Manner = Omit<FetchOptions, 'method' | 'body'> | Omit<TransferOptions, 'method' | 'body'>;

/** `ok`: it was done, and there is JSON that says so. `json` is the whole reply, also that of a refusal. */
export type ServiceReply<Given> = Omit<FetchResult, 'ok'> &
  ({ ok: true; data: Given } | { ok: false; data: undefined });

/**
 * Asks another service at `base`, and never throws. `data` is what the call gives, whether the service puts it beside a
 * `code` or answers with the plain record.
 *
 *     const reply = await askService(base, showVm, { id }, null, { headers, timeoutMs: 3000 });
 *     if (!reply.ok) throw new Refusal('env_unreachable', reply.detail);
 */
export async function askService<Sent, Given>(
  base: string,
  call: Call<Sent, Given>,
  values: PathValues,
  /** Bytes for a call whose body is a file. */
  sent: Sent | Uint8Array,
  manner: Manner = {},
): Promise<ServiceReply<Given>> {
  const { address, ...how } = requestOf(call, values, sent);
  const url = base + address;
  const reply = await ('silenceMs' in manner
    ? transfer(url, { ...manner, ...how })
    : fetchJson(url, { ...manner, ...how }));
  const { status, text, json, headers, error, detail } = reply;
  const isEnveloped = isRecord(json) && typeof json.code === 'number';
  const ok = reply.ok && json !== undefined && (!isEnveloped || json.code === 0);
  const data = ok ? (isEnveloped ? json.data : json) : undefined;
  return { ok, status, text, json, headers, error, detail, data } as ServiceReply<Given>;
}
