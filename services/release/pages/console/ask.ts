import { type Call, type PathValues, requestOf } from '#contracts/call';
import { type Reply, type RequestOptions, request } from '#kit';

/** Asks the release service. `data` of a success is the whole reply. */
export async function ask<Sent, Given>(
  call: Call<Sent, Given>,
  values: PathValues = {},
  sent?: Sent,
  { send = request, signal }: { send?: typeof request; signal?: AbortSignal } = {},
): Promise<Reply<Given>> {
  const { address, ...how } = requestOf(call, values, sent);
  const options: RequestOptions = { ...how, signal };
  const reply = await send(address, options);
  return reply.ok ? { ...reply, data: reply.body } : reply;
}
