import fs from 'node:fs';
import { asRecord, breather, cachedFile, numberOf, textOf } from '#common';
import type { TokenUsage } from '#contracts/sessions';
import { frameRanges, readSessionBuffer, type SessionRecord, sessionsRootOf } from '#runtime';
import { DEFAULT_MODEL } from '../settings/model-file.ts';
import { sessionFolders, tokensUsed } from '../store/agent-files.ts';

/** What one answer of the model used. */
export interface ModelUsage extends TokenUsage {
  /** Milliseconds since 1970. */
  at: number;
  model: string;
}

/** What the agent runtime recorded in its session files. */
export async function tokenUsage(since: number): Promise<ModelUsage[]> {
  const found: ModelUsage[] = [];
  for (const { file } of sessionFolders(sessionsRootOf())) {
    const { mtimeMs } = await fs.promises.stat(file).catch(() => ({ mtimeMs: 0 }));
    if (mtimeMs < since) continue; // what it holds is older still
    found.push(...(await answersIn(file)).filter(({ at }) => at >= since));
  }
  return found;
}

/** The answers in one session. Decoding a long one takes a second: in small steps, and again only when it has grown. */
const answersIn = cachedFile(async (file): Promise<ModelUsage[]> => {
  const bytes = await fs.promises.readFile(file).catch(() => Buffer.alloc(0));
  const frames = frameRanges(bytes);
  const pause = breather();
  const found: ModelUsage[] = [];
  for (const { start, end } of frames.length ? frames : [{ start: 0, end: bytes.length }]) {
    found.push(...readSessionBuffer(bytes.subarray(start, end)).events.flatMap(usageOf));
    await pause();
  }
  return found;
});

function usageOf(event: SessionRecord): ModelUsage[] {
  const tokens = tokensUsed(event);
  if (!tokens) return [];
  const { model } = asRecord(asRecord(event.data).message);
  return [{ at: numberOf(event.time), model: textOf(model) || DEFAULT_MODEL, ...tokens }];
}
