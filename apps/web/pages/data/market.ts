import { type Call, type PathValues, requestOf } from '#contracts/call';
import { type Reply, type RequestOptions, request } from '#kit';

/** Asks the market itself, through the server that the page comes from. */
export async function askMarket<Sent, Given>(
  call: Call<Sent, Given>,
  values: PathValues = {},
  sent?: Sent,
  options: Omit<RequestOptions, 'method' | 'body'> = {},
): Promise<Reply<Given>> {
  const { address, ...how } = requestOf(call, values, sent);
  return wholeBody(await request(address, { cache: 'no-store', ...options, ...how }));
}

/** The market answers with the data itself, without a field around it, also where the gateway passes its answer on. */
export function wholeBody<Given>(reply: Reply<Given>): Reply<Given> {
  return reply.ok && reply.body ? { ...reply, data: reply.body } : { ...reply, ok: false, data: undefined };
}
