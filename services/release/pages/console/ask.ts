/*
 * Turns a described call into an address and request options, sends them with `request` or the
 * given `send`, and passes the outcome to `wholeReply`.
 */
import { type Call, type PathValues, requestOf } from '#contracts/call';
import { type Reply, request, wholeReply } from '#kit';

/** Asks the release service. */
export async function ask<Sent, Given>(
  call: Call<Sent, Given>,
  values: PathValues = {},
  sent?: Sent,
  { send = request, signal }: { send?: typeof request; signal?: AbortSignal } = {},
): Promise<Reply<Given>> {
  const { address, ...how } = requestOf(call, values, sent);
  return wholeReply(await send(address, { ...how, signal }));
}
