import { describeError, parseJson } from '#common/text';
import { gateway } from './gateway.ts';

/** An answer as it came, for pages that show or keep it whole. */
export interface RawReply {
  /** 0 when no answer came; `text` then says why. */
  status: number;
  text: string;
  /** What the text says as JSON; undefined when it is none. */
  // biome-ignore lint/suspicious/noExplicitAny: whoever shows it looks at it first
  json: any;
  ms: number;
}

const LIMIT_MS = 120_000;

/** Asks the gateway, or what the page has in its place. Never throws. */
export async function askRaw(path: string, options: RequestInit = {}): Promise<RawReply> {
  const start = performance.now();
  const reply = await fetch(gateway() + path, { cache: 'no-store', signal: AbortSignal.timeout(LIMIT_MS), ...options })
    .then(async (response) => ({ status: response.status, text: await response.text() }))
    .catch((fault) => ({ status: 0, text: describeError(fault) }));
  const json = reply.status ? parseJson(reply.text) : undefined;
  return { ...reply, json, ms: Math.round(performance.now() - start) };
}
