import { type Call, type PathValues, requestOf } from '#contracts/call';
import { type Reply, type RequestOptions, request, wholeReply } from '#kit';

/** Asks the market itself, through the server that the page comes from. */
export async function askMarket<Sent, Given>(
  call: Call<Sent, Given>,
  values: PathValues = {},
  sent?: Sent,
  options: Omit<RequestOptions, 'method' | 'body'> = {},
): Promise<Reply<Given>> {
  const { address, ...how } = requestOf(call, values, sent);
  return wholeReply(await request(address, { cache: 'no-store', ...options, ...how }));
}
