import { withoutSlash } from '#common/text';
import { type Call, type PathValues, requestOf } from '#contracts/call';
import { type Reply, type RequestOptions, request } from '#kit';

/** The gateway runs beside the page as a rule: one that is silent for so long is not going to answer. */
const LIMIT_MS = 10_000;

let find = () => window.davudovEnv.desktopBase();

/** The gateway's address without a slash at its end, worked out anew at every call. */
export function gateway(): string {
  return withoutSlash(find());
}

/** For a page that looks for its gateway in a way of its own; called before the page asks for anything. */
export function findGateway(by: () => string): void {
  find = by;
}

/** Asks the gateway, never out of the browser's cache: the call, the values in its path, and what goes along. */
export function askGateway<Sent, Given>(
  call: Call<Sent, Given>,
  values?: PathValues,
  sent?: Sent,
  options?: CallOptions,
): Promise<Reply<Given>>;
/** For a file, which is no declared call. */
export function askGateway<T>(path: string, options?: RequestOptions): Promise<Reply<T>>;
export function askGateway(
  target: Call | string,
  given: PathValues | RequestOptions = {},
  sent?: unknown,
  options: CallOptions = {},
): Promise<Reply<unknown>> {
  if (typeof target === 'string') return ask(target, given);
  const { address, ...how } = requestOf(target, given as PathValues, sent);
  return ask(address, { ...options, ...how });
}

type CallOptions = Omit<RequestOptions, 'method' | 'body'>;

async function ask(path: string, options: RequestOptions): Promise<Reply<unknown>> {
  const reply = await request(gateway() + path, { timeoutMs: LIMIT_MS, cache: 'no-store', ...options });
  // Something else may listen there: what is no JSON did not come from the gateway.
  return reply.ok && !reply.body ? { ...reply, ok: false } : reply;
}

/** A path whose values may hold anything: path`/sessions/${id}/export`. */
export function path(parts: TemplateStringsArray, ...values: (string | number)[]): string {
  return String.raw({ raw: parts }, ...values.map(encodeURIComponent));
}
