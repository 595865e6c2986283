import fs from 'node:fs';
import { asRecord } from '#common';
import { type DshSessionSummary, frameRanges, readSessionBuffer, type SessionFile } from '#runtime';

/** What the agent runtime's files call a session without a title. */
export const UNTITLED = '（空会话）';

/** A session file in short. */
export interface FileSummary extends DshSessionSummary {
  frames: number;
  badFrames: number;
  lines: number;
}

interface Reading {
  updatedAt: number;
  /** How much of the file has been read. */
  size: number;
  summary: FileSummary;
}

const dshCache = new Map<string, Reading>();

/**
 * Pages ask for the sessions every few seconds, also while a long one runs. The agent runtime only appends to a file,
 * whole frames as a rule, so that only the new ones are taken apart. Fails when the file cannot be read.
 */
export async function summariseFile(file: string, updatedAt: number): Promise<FileSummary> {
  const known = dshCache.get(file);
  if (known?.updatedAt === updatedAt) return known.summary;
  const bytes = await fs.promises.readFile(file);
  const added = bytes.subarray(known?.size);
  const readsOn = known?.summary.frames && frameRanges(added)[0]?.start === 0;
  const summary = readsOn ? withAdded(known.summary, readSessionBuffer(added)) : summaryOf(readSessionBuffer(bytes));
  dshCache.set(file, { updatedAt, size: bytes.length, summary });
  return summary;
}

export function forgetFile(file: string): void {
  dshCache.delete(file);
}

function summaryOf({ summary, frames, badFrames, lines }: SessionFile): FileSummary {
  return { ...summary, frames, badFrames, lines };
}

function withAdded(known: FileSummary, file: SessionFile): FileSummary {
  const added = summaryOf(file);
  const named = file.events.some(({ type, data }) => type === 'session/title' && asRecord(data).title);
  const sum = (count: 'userCount' | 'assistantCount' | 'toolCalls' | 'frames' | 'badFrames' | 'lines') =>
    known[count] + added[count];
  return {
    ...known,
    title: named || known.title === UNTITLED ? added.title : known.title,
    firstUser: known.firstUser || added.firstUser,
    lastAssistant: added.lastAssistant || known.lastAssistant,
    userCount: sum('userCount'),
    assistantCount: sum('assistantCount'),
    toolCalls: sum('toolCalls'),
    frames: sum('frames'),
    badFrames: sum('badFrames'),
    lines: sum('lines'),
  };
}
