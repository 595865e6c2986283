import { zstdDecompressSync } from 'node:zlib';
// not the whole of '#common': the agent runtime reads its session with this before it can answer
import { asRecord, cutPoints, isRecord, parseJson } from '#common/text';

/**
 * Session files of the agent runtime. Every append is a complete Zstandard frame of its own, so a file is a run of
 * frames; a decompressor given the whole file would stop after the first one and report nothing.
 */
export interface SessionFile {
  frames: number;
  badFrames: number;
  text: string;
  header: SessionRecord | null;
  events: SessionRecord[];
  lines: number;
  /** The beginning of each line that is no JSON object. */
  badLines: string[];
  summary: DshSessionSummary;
}

/** A line as found. Files may come from any version of the runtime, so nothing in it is certain. */
export type SessionRecord = Record<string, unknown>;

export interface DshSessionSummary {
  id: string;
  createdAt: number;
  cwd: string;
  parentSession: string | null;
  title: string;
  firstUser: string;
  lastAssistant: string;
  userCount: number;
  assistantCount: number;
  toolCalls: number;
}

/** Reads what can be read; damaged frames and lines are counted and left out. */
export function readSessionBuffer(bytes: Uint8Array): SessionFile {
  const decoded = decodeFrames(bytes);
  const parsed = parseSession(decoded.text);
  return { ...decoded, ...parsed, summary: summarize(parsed) };
}

const MAGIC = Buffer.from([0x28, 0xb5, 0x2f, 0xfd]);

export function frameRanges(bytes: Uint8Array): { start: number; end: number }[] {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const starts: number[] = [];
  for (let at = buffer.indexOf(MAGIC); at >= 0; at = buffer.indexOf(MAGIC, at + MAGIC.length)) starts.push(at);
  return starts.map((start, i) => ({ start, end: starts[i + 1] ?? buffer.length }));
}

/** A file without any frame is plain text. */
export function decodeFrames(bytes: Uint8Array): { frames: number; badFrames: number; text: string } {
  const ranges = frameRanges(bytes);
  if (ranges.length === 0) return { frames: 0, badFrames: 0, text: Buffer.from(bytes).toString('utf8') };
  const texts: string[] = [];
  let badFrames = 0;
  for (const { start, end } of ranges) {
    try {
      const text = zstdDecompressSync(bytes.subarray(start, end)).toString('utf8');
      texts.push(text && !text.endsWith('\n') ? `${text}\n` : text);
    } catch {
      badFrames++; // the machine went down during an append
    }
  }
  return { frames: ranges.length, badFrames, text: texts.join('') };
}

export function parseSession(text: string): Pick<SessionFile, 'header' | 'events' | 'lines' | 'badLines'> {
  const lines = text.split('\n').filter((line) => line.trim());
  const badLines: string[] = [];
  const events: SessionRecord[] = [];
  let header: SessionRecord | null = null;
  for (const line of lines) {
    const record = parseJson(line);
    if (!isRecord(record)) badLines.push(cutPoints(line, 80));
    else if (!header && record.type === 'session') header = record;
    else events.push(record);
  }
  return { header, events, lines: lines.length, badLines };
}

export function summarize({ header, events }: Pick<SessionFile, 'header' | 'events'>): DshSessionSummary {
  const count = (type: string) => events.filter((event) => event.type === type).length;
  const texts = (type: string, read: (data: SessionRecord) => unknown) =>
    events.filter((event) => event.type === type).map((event) => read(asRecord(event.data)));
  const titles = texts('session/title', (data) => data.title);
  const asked = texts('user/message', (data) => blockText(data.content));
  const answered = texts('assistant/message', (data) => blockText(asRecord(data.message).content));

  const firstUser = onOneLine(asked.find(Boolean));
  return {
    id: textOr(header?.id, ''),
    createdAt: Number(header?.createdAt) || 0,
    cwd: textOr(header?.cwd, ''),
    parentSession: textOr(header?.parentSession, null),
    title: onOneLine(titles.findLast(Boolean)) || cutPoints(firstUser, 40) || '（空会话）',
    firstUser: cutPoints(firstUser, 120),
    lastAssistant: cutPoints(onOneLine(answered.findLast(Boolean)), 120),
    userCount: count('user/message'),
    assistantCount: count('assistant/message'),
    toolCalls: count('tool/call'),
  };
}

/** The text that people read in a message's blocks. */
export function blockText(blocks: unknown): string {
  if (!Array.isArray(blocks)) return '';
  return blocks.map((block) => (isRecord(block) && block.type === 'text' ? textOr(block.text, '') : '')).join('');
}

function textOr<T>(value: unknown, otherwise: T): string | T {
  return typeof value === 'string' && value ? value : otherwise;
}

function onOneLine(value: unknown): string {
  return textOr(value, '').replace(/\s+/g, ' ').trim();
}
