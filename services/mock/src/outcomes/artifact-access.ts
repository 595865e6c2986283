import fs from 'node:fs';
import { BYTE_ORDER_MARK, countWithin, decodeText, encodingOf, Refusal } from '#common';
import type { ArtifactRecord } from '#contracts/chat';
import type { ArtifactMeta, PreviewPage } from '#contracts/outcomes';
import {
  ARTIFACT_MAX_BYTES,
  type CheckedFile,
  checkArtifactFile,
  measure,
  parseArtifactId,
  type RejectionCode,
  sourceLabel,
} from '../chat-artifacts.ts';
import { requireChatStore } from '../store/index.ts';

const PREVIEW_PAGE_LINES = 2000;
const PREVIEW_MAX_PAGE_LINES = 5000;
/** Bytes of a text that is asked for without pages. */
const PREVIEW_TEXT_LIMIT = 512 << 10;
const LF = 10;

/** An artifact whose file can be read now. */
export interface FoundArtifact {
  id: string;
  source: ArtifactRecord['source'];
  file: CheckedFile;
  realPath: string;
}

/**
 * Finds a file by the id of its record, the only name that a client has for it. Without `checkSize` it finds files of
 * any size.
 */
export async function findArtifact(id: string, options: { checkSize?: boolean } = {}): Promise<FoundArtifact> {
  const { relPath, source } = await locate(id);
  return { id, source: source || 'write', ...resolveReadable(relPath ?? '', options) };
}

async function locate(id: string): Promise<ArtifactRecord> {
  const named = parseArtifactId(id);
  if (!named) throw new Refusal('artifact_not_found', '成果不存在（id 不合法）');
  const store = await requireChatStore('成果');
  const message = await store.getMessage(named.messageId).catch(() => null);
  const record = message?.role === 'assistant' && message.artifacts.find((artifact) => artifact?.id === id);
  if (record) return record;
  throw new Refusal('artifact_not_found', '成果不存在或已被删除');
}

const REJECT_MESSAGE: Record<Exclude<RejectionCode, 'not_found'>, string> = {
  outside_workspace: '文件不在当前工作区内，已拒绝',
  symlink_rejected: '文件是符号链接，已拒绝',
  not_a_file: '目标不是普通文件，已拒绝',
  unsupported_type: '这个文件类型不允许预览/下载',
  too_large: `文件超过 ${ARTIFACT_MAX_BYTES >> 20} MB，已拒绝`,
  bad_path: '文件路径不合法，已拒绝',
};

/** The stored path is checked like any other: somebody may have altered it. */
function resolveReadable(relPath: string, options: { checkSize?: boolean }): Pick<FoundArtifact, 'file' | 'realPath'> {
  const check = checkArtifactFile({ candidate: relPath, ...options });
  if (check.ok) return { file: check.file, realPath: check.realPath };
  if (check.code === 'not_found') throw fileMissing();
  throw new Refusal(check.code, REJECT_MESSAGE[check.code]);
}

export function fileMissing(): Refusal {
  return new Refusal('artifact_file_missing', '文件已被删除或移动，无法读取');
}

export function metaOf({ id, source, file, realPath }: FoundArtifact): Promise<ArtifactMeta> {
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
): Promise<PreviewPage> {
  return whileItStands(async () => {
    const from = Math.max(Math.floor(Number(question.offset)) || 0, 0);
    const limit = countWithin(question.limit, PREVIEW_PAGE_LINES, PREVIEW_MAX_PAGE_LINES);
    const { text, totalLines } = cutLines(asUtf8(await fs.promises.readFile(realPath)), from, limit);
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

/** A text file as pages read it; of a long one the start, with a note. */
export function previewText({ file, realPath }: FoundArtifact): Promise<{ text: Buffer; isCut: boolean }> {
  return whileItStands(async () => {
    if (file.size <= PREVIEW_TEXT_LIMIT) return { text: asUtf8(await fs.promises.readFile(realPath)), isCut: false };
    const start = await fs.promises.open(realPath);
    try {
      const { buffer, bytesRead } = await start.read(Buffer.alloc(PREVIEW_TEXT_LIMIT), 0, PREVIEW_TEXT_LIMIT, 0);
      const note = '\n\n…（文件较大，预览只显示前 512 KB，完整内容请下载）\n';
      return { text: Buffer.concat([asUtf8(buffer.subarray(0, bytesRead)), Buffer.from(note)]), isCut: true };
    } finally {
      await start.close();
    }
  });
}

/** Programs on a Chinese Windows write texts in encodings of their own, and Excel puts a mark in front of its tables. */
function asUtf8(bytes: Buffer): Buffer {
  if (encodingOf(bytes) !== 'utf-8') return Buffer.from(decodeText(bytes));
  return bytes.indexOf(BYTE_ORDER_MARK) === 0 ? bytes.subarray(3) : bytes;
}

/** A file can vanish between its check and its reading. */
function whileItStands<T>(read: () => Promise<T>): Promise<T> {
  return read().catch(() => {
    throw fileMissing();
  });
}
