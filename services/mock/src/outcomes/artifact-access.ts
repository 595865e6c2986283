import fs from 'node:fs';
import { countWithin } from '#common';
import type { ArtifactRecord } from '#contracts/chat';
import type { ArtifactMeta, PreviewPage } from '#contracts/outcomes';
import { tryChatStore } from '../store/index.ts';
import { sourceLabel } from './collector.ts';
import { ARTIFACT_MAX_BYTES, type CheckedFile, checkArtifactFile, measure, type RejectionCode } from './file-check.ts';
import { type Refusal, refuse, STORE_CLOSED } from './refusal.ts';

const ARTIFACT_ID_RE = /^a_(\d{1,18})_(\d{1,4})$/;
const PREVIEW_PAGE_LINES = 2000;
const PREVIEW_MAX_PAGE_LINES = 5000;
/** Bytes of a text that is asked for without pages. */
export const PREVIEW_TEXT_LIMIT = 512 << 10;
const LF = 10;

export type ArtifactRefusal = Refusal<
  | Exclude<RejectionCode, 'not_found'>
  | 'artifact_not_found'
  | 'artifact_file_missing'
  | 'store_unavailable'
  | 'session_not_found'
>;

/** An artifact whose file can be read now. */
export interface FoundArtifact {
  ok: true;
  id: string;
  source: ArtifactRecord['source'];
  file: CheckedFile;
  realPath: string;
}

export type Outcome<T> = { ok: true; data: T } | ArtifactRefusal;

export const FILE_MISSING = refuse('artifact_file_missing', '文件已被删除或移动，无法读取');

const REJECT_MESSAGE: Record<RejectionCode, ArtifactRefusal> = {
  not_found: FILE_MISSING,
  outside_workspace: refuse('outside_workspace', '文件不在当前工作区内，已拒绝'),
  symlink_rejected: refuse('symlink_rejected', '文件是符号链接，已拒绝'),
  not_a_file: refuse('not_a_file', '目标不是普通文件，已拒绝'),
  unsupported_type: refuse('unsupported_type', '这个文件类型不允许预览/下载'),
  too_large: refuse('too_large', `文件超过 ${ARTIFACT_MAX_BYTES >> 20} MB，已拒绝`),
  bad_path: refuse('bad_path', '文件路径不合法，已拒绝'),
};

/**
 * Finds a file by the id of its record, the only name that a client has for it. The stored path is checked like any
 * other: somebody may have altered it. `Infinity` finds files of any size.
 */
export async function findArtifact(
  id: string,
  maxBytes = ARTIFACT_MAX_BYTES,
): Promise<FoundArtifact | ArtifactRefusal> {
  const messageId = messageOf(id);
  if (!messageId) return refuse('artifact_not_found', '成果不存在（id 不合法）');
  const store = await tryChatStore('成果');
  if (!store) return STORE_CLOSED;
  const message = await store.getMessage(messageId).catch(() => null);
  const record = message?.role === 'assistant' && message.artifacts.find((artifact) => artifact?.id === id);
  if (!record) return refuse('artifact_not_found', '成果不存在或已被删除');
  const check = checkArtifactFile({ candidate: record.relPath ?? '', maxBytes });
  if (!check.ok) return REJECT_MESSAGE[check.code];
  return { ok: true, id, source: record.source || 'write', file: check.file, realPath: check.realPath };
}

/** Id of the message that an artifact's record stands on; 0 for an id that is none. */
function messageOf(id: string): number {
  const [, messageId, position] = (ARTIFACT_ID_RE.exec(id.trim()) ?? []).map(Number);
  return (position && messageId) || 0;
}

export function artifactMeta({ id, source, file, realPath }: FoundArtifact): Promise<Outcome<ArtifactMeta>> {
  const address = `/artifacts/${encodeURIComponent(id)}`;
  return whileItStands(async () => ({
    id,
    name: file.name,
    kind: file.kind,
    ...(await measure(realPath)),
    source,
    sourceLabel: sourceLabel(source),
    downloadUrl: `${address}/content`,
    previewUrl: `${address}/preview`,
  }));
}

/** Some lines of a text artifact; `question` holds what the request says, numbers or not. */
export function previewPage(
  { file, realPath }: FoundArtifact,
  question: { offset?: string; limit?: string },
): Promise<Outcome<PreviewPage>> {
  return whileItStands(async () => {
    const from = Math.max(Math.floor(Number(question.offset)) || 0, 0);
    const limit = countWithin(question.limit, PREVIEW_PAGE_LINES, PREVIEW_MAX_PAGE_LINES);
    const { text, totalLines } = cutLines(await fs.promises.readFile(realPath), from, limit);
    const offset = Math.min(from, totalLines);
    const eof = offset + limit >= totalLines;
    const { name, kind, size } = file;
    return { text, offset, limit, totalLines, eof, nextOffset: eof ? null : offset + limit, kind, name, size };
  });
}

/** Finds the lines in the bytes, since only they need to become text. */
function cutLines(bytes: Buffer, offset: number, limit: number): { text: string; totalLines: number } {
  let start = offset ? bytes.length : 0;
  let end = bytes.length;
  let totalLines = 1;
  for (let at = 0; at < bytes.length; at++) {
    if (bytes[at] !== LF) continue;
    if (totalLines === offset) start = at + 1;
    if (totalLines === offset + limit) end = at;
    totalLines++;
  }
  return { text: bytes.toString('utf8', start, end), totalLines };
}

/** The start of a text file that is too long to be shown whole, with a note. */
export function shortenedText({ realPath }: FoundArtifact): Promise<Outcome<Buffer>> {
  return whileItStands(async () => {
    const handle = await fs.promises.open(realPath);
    try {
      const start = await handle.read(Buffer.alloc(PREVIEW_TEXT_LIMIT), 0, PREVIEW_TEXT_LIMIT, 0);
      const note = '\n\n…（文件较大，预览只显示前 512 KB，完整内容请下载）\n';
      return Buffer.concat([start.buffer.subarray(0, start.bytesRead), Buffer.from(note)]);
    } finally {
      await handle.close();
    }
  });
}

/** A file can vanish between its check and its reading. */
async function whileItStands<T>(read: () => Promise<T>): Promise<Outcome<T>> {
  try {
    return { ok: true, data: await read() };
  } catch {
    return FILE_MISSING;
  }
}
