import { type Call, type PathValues, requestOf } from '#contracts/call';
import { type Reply, type RequestOptions, request, wholeReply } from '#kit';

/** What a page does in a way of its own when it asks the market. */
export interface Manner {
  /** Sends a request: with a credential, or noticing that the sign-in has ended. */
  send: (address: string, options: RequestOptions) => Promise<Reply<unknown>>;
  /** What people read when no answer came. `why` is the browser's word for it, and may be empty. */
  noAnswer: (why: string) => string;
}

const manner: Manner = { send: request, noAnswer: () => '应用市场没有应答，请稍后再试' };

/** For a page that does more than ask with the browser's own cookies; called before it asks for anything. */
export function askInOwnWay(own: Partial<Manner>): void {
  Object.assign(manner, own);
}

/**
 * Asks the market: the call, the values in its path, and what goes along. Never throws; `data` of a success is the whole
 * reply.
 *
 *     const reply = await askMarket(listUsers, {}, {}, { signal });
 *     if (!reply.ok) return whyNot(reply);
 */
export async function askMarket<Sent, Given>(
  call: Call<Sent, Given>,
  values?: PathValues,
  sent?: Sent,
  options?: CallOptions,
): Promise<Reply<Given>> {
  return wholeReply(await askBehind(call, values, sent, options));
}

/** Asks a service that stands behind the market, and whose replies have a `data` of their own. */
export function askBehind<Sent, Given>(
  call: Call<Sent, Given>,
  values: PathValues = {},
  sent?: Sent,
  options: CallOptions = {},
): Promise<Reply<Given>> {
  const { address, ...how } = requestOf(call, values, sent);
  return manner.send(address, { ...options, ...how }) as Promise<Reply<Given>>;
}

export type CallOptions = Omit<RequestOptions, 'method' | 'body'>;

/** Why a call came to nothing, in a line: in the market's own words where it has some. */
export function whyNot({ status, message, body }: Reply<unknown>, what = '请求失败'): string {
  if (status === 0) return manner.noAnswer(message);
  return message || body?.error || `${what}（HTTP ${status}）`;
}
