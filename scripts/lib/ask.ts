import { type FetchOptions, type FetchResult, fetchJson, transportWords } from '#common';

/** What test runs send unless told another token. Everybody knows it, so no gateway should list it. */
const DEMO_TOKEN = 'kvnp_test';

interface AskOptions extends FetchOptions {
  /** Sends no platform token, as the client's pages do. */
  anonymous?: boolean;
}

/** The gateway that a run checks. That it doesn't reply at all is an error, which ends the run. */
export interface Gateway {
  base: string;
  ask(method: string, path: string, options?: AskOptions): Promise<FetchResult>;
  /** The header by which it knows the run; none where it wants none. */
  credential(): Record<string, string>;
}

const SILENCE_MS = 30_000;

/** The gateway that the command line names, else the variables, else this machine's own. */
export function namedGateway(): Gateway {
  const [, , base, token] = process.argv;
  return gatewayAt(base || process.env.MOCK_BASE || 'http://127.0.0.1:18080', token);
}

export function gatewayAt(base: string, named?: string, silenceMs = SILENCE_MS): Gateway {
  const token = named || process.env.MOCK_TOKEN || DEMO_TOKEN;
  let credential: Record<string, string> = { authorization: `AppToken ${token}` };
  async function ask(method: string, path: string, { anonymous, headers, ...options }: AskOptions = {}) {
    const send = () =>
      replyOf(base + path, {
        method,
        timeoutMs: silenceMs,
        ...options,
        headers: { 'content-type': 'application/json', ...(anonymous ? {} : credential), ...headers },
      });
    const first = await send();
    const isOwnToken = !anonymous && !headers?.authorization && credential.authorization;
    if (first.status !== 401 || !isOwnToken || token !== DEMO_TOKEN) return first;
    credential = {}; // whoever asks from this machine needs none
    return send();
  }
  return { base, ask, credential: () => credential };
}

/** The reply to a request; an error when there is none. */
export async function replyOf(url: string, options: FetchOptions): Promise<FetchResult> {
  const found = await fetchJson(url, options);
  if (found.error) throw new Error(`${options.method ?? 'GET'} ${url}: ${found.error} (${found.detail})`);
  return found;
}

/** A reply that is read piece by piece, or that is no text. */
export async function open(url: string, headers: Record<string, string> = {}): Promise<Response> {
  try {
    return await fetch(url, { headers, signal: AbortSignal.timeout(SILENCE_MS) });
  } catch (error) {
    throw new Error(`GET ${url}: ${transportWords(error)}`);
  }
}

/** Whether the reply says that it was done. The platform's refusals have a `code` of 0 too, and an `errorCode`. */
export function succeeded({ json }: FetchResult): boolean {
  return json?.code === 0 && !json.errorCode;
}
