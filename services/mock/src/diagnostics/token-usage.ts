import fs from 'node:fs';
import { breather, cachedFile, isRecord, numberOf, textOf } from '#common';
import { frameRanges, readSessionBuffer, type SessionRecord, sessionsRootOf } from '#runtime';
import { DEFAULT_MODEL } from '../settings/model-file.ts';
import { sessionFolders } from '../store/engine-files.ts';

/** What one answer of the model used. */
export interface TokenUsage {
  /** Milliseconds since 1970. */
  at: number;
  model: string;
  input: number;
  output: number;
  total: number;
}

/** What the agent runtime recorded in its session files. */
export async function tokenUsage(since: number): Promise<TokenUsage[]> {
  const found: TokenUsage[] = [];
  for (const { file } of sessionFolders(sessionsRootOf())) {
    const { mtimeMs } = await fs.promises.stat(file).catch(() => ({ mtimeMs: 0 }));
    if (mtimeMs < since) continue; // what it holds is older still
    found.push(...(await answersIn(file)).filter(({ at }) => at >= since));
  }
  return found;
}

/** The answers in one session. Decoding a long one takes a second: in small steps, and again only when it has grown. */
const answersIn = cachedFile(async (file): Promise<TokenUsage[]> => {
  const bytes = await fs.promises.readFile(file).catch(() => Buffer.alloc(0));
  const frames = frameRanges(bytes);
  const pause = breather();
  const found: TokenUsage[] = [];
  for (const { start, end } of frames.length ? frames : [{ start: 0, end: bytes.length }]) {
    found.push(...readSessionBuffer(bytes.subarray(start, end)).events.flatMap(usageOf));
    await pause();
  }
  return found;
});

function usageOf({ type, time, data }: SessionRecord): TokenUsage[] {
  if (type !== 'assistant/message' || !isRecord(data) || !isRecord(data.usage)) return [];
  const [input, output] = [numberOf(data.usage.inputTokens) || 0, numberOf(data.usage.outputTokens) || 0];
  const total = numberOf(data.usage.totalTokens) || input + output;
  const model = isRecord(data.message) ? textOf(data.message.model) : '';
  return [{ at: numberOf(time), model: model || DEFAULT_MODEL, input, output, total }];
}
