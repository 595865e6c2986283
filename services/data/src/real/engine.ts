import { asRecord, type FetchResult, fetchJson, isAbsent, textOf } from '#common';
import { engineBase, engineHeaders } from '#protocol';

/** One operation of the IoT engine. It fails when no whole reply comes, and gives any other one as it came. */
export type AskEngine = (path: string, fields?: object) => Promise<FetchResult>;

/** Each way to the engine counts its own requests, so that the engine's log tells them apart by their `msgId`. */
export function engineChannel(prefix: string, timeoutMs: number): AskEngine {
  let requests = 0;
  return async (path, fields = {}) => {
    const msgId = `${prefix}-${Date.now()}-${++requests}`;
    const reply = await fetchJson(engineBase() + path, {
      headers: engineHeaders(),
      body: { msgId, ...fields },
      timeoutMs,
    });
    if (reply.error) throw new Error(`engine ${path} unreachable: ${reply.error}`);
    return reply;
  };
}

/** What the engine says; nothing when that is no JSON. Fails for whatever it refuses, in its own words. */
export type AskStrictly = (path: string, fields?: object) => Promise<unknown>;

export function strictly(ask: AskEngine): AskStrictly {
  return async (path, fields) => {
    const { ok, status, json } = await ask(path, fields);
    if (!ok) throw new Error(`engine ${path} HTTP ${status}`);
    const fault = businessFault(json);
    if (fault) throw new Error(`engine ${path} ${fault}`);
    return json;
  };
}

/** Why the engine refuses, though its reply came with a status of success. */
export function businessFault(json: unknown): string | null {
  const { errorCode, errorMessage } = asRecord(json);
  return isAbsent(errorCode) || Number(errorCode) === 0 ? null : `errorCode=${errorCode} ${textOf(errorMessage)}`;
}

/** Works through a list, a few at a time and in its order. */
export async function inParallel<T>(
  items: readonly T[],
  workers: number,
  work: (item: T, index: number) => Promise<void>,
): Promise<void> {
  const rest = items.entries();
  const worker = async () => {
    for (const [index, item] of rest) await work(item, index);
  };
  await Promise.all(Array.from({ length: Math.min(workers, items.length) }, worker));
}
