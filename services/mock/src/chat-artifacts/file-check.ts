import { createHash } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import type { ArtifactKind, ArtifactRecord } from '#contracts/chat';
import { readWorkspaceDir } from '#profile';

/** The types of files that can be artifacts. Active content, such as HTML and SVG, is not among them. */
export const ARTIFACT_KIND_BY_EXT: Record<string, ArtifactKind> = {
  '.md': 'markdown',
  '.txt': 'text',
  '.json': 'json',
  '.csv': 'csv',
  '.png': 'image',
  '.jpg': 'image',
  '.jpeg': 'image',
  '.webp': 'image',
  '.gif': 'image',
  '.pdf': 'pdf',
  '.zip': 'archive',
  '.docx': 'office',
  '.xlsx': 'office',
  '.pptx': 'office',
};
export const ARTIFACT_EXT_WHITELIST = Object.keys(ARTIFACT_KIND_BY_EXT);
/** No page shows these; files of all other kinds may be looked at in place. */
export const ARTIFACT_DOWNLOAD_ONLY_KINDS: ArtifactKind[] = ['archive', 'office'];
export const ARTIFACT_PREVIEW_KINDS = [...new Set(Object.values(ARTIFACT_KIND_BY_EXT))].filter(
  (kind) => !ARTIFACT_DOWNLOAD_ONLY_KINDS.includes(kind),
);
export const ARTIFACT_MAX_BYTES = 25 << 20;

export type RejectionCode =
  'bad_path' | 'outside_workspace' | 'not_found' | 'symlink_rejected' | 'not_a_file' | 'unsupported_type' | 'too_large';

/** Why a file cannot be an artifact. The words never name a path. */
export interface Rejection {
  ok: false;
  code: RejectionCode;
  message: string;
}

export interface FileQuestion {
  /** A path relative to the workspace, or an absolute one. */
  candidate: string;
  /** The agent's own by default. */
  workspace?: string;
  maxBytes?: number;
  /** False accepts a file of any size. */
  checkSize?: boolean;
}

export type CheckedFile = Pick<ArtifactRecord, 'name' | 'relPath' | 'kind' | 'size'>;
export type InspectedFile = CheckedFile & Pick<ArtifactRecord, 'sha256'>;

export type ArtifactInspection = { ok: true; artifact: InspectedFile; realPath: string } | Rejection;

/**
 * The one check of a file before anybody registers, reads or names it: a readable regular file of a known type that
 * lies in the workspace, also once every link on the way has been followed.
 */
export function checkArtifactFile(
  question: FileQuestion,
): { ok: true; file: CheckedFile; realPath: string } | Rejection {
  const { workspace, maxBytes = ARTIFACT_MAX_BYTES, checkSize = true } = question;
  const candidate = question.candidate.trim();
  if (!candidate) return reject('bad_path', '路径为空');
  if (candidate.includes('\0')) return reject('bad_path', '路径含非法字符');
  const { root, real } = workspaceRootOf(workspace);
  const target = path.resolve(root, candidate);
  if (relativeInside(root, target) === null && relativeInside(real, target) === null) {
    return reject('outside_workspace', '文件不在工作区内');
  }
  const stat = attempt(() => fs.lstatSync(target));
  if (!stat) return reject('not_found', '文件不存在或不可访问');
  if (stat.isSymbolicLink()) return reject('symlink_rejected', '不接受符号链接');
  if (!stat.isFile()) return reject('not_a_file', '不是普通文件');
  const kind = artifactKindOf(target);
  if (!kind) return reject('unsupported_type', `不支持的文件类型（只收 ${ARTIFACT_EXT_WHITELIST.join(' / ')}）`);
  if (checkSize && stat.size > maxBytes) {
    return reject('too_large', `文件超过 ${Math.round(maxBytes / 2 ** 20)} MB，无法登记/预览/下载`);
  }
  const realPath = attempt(() => fs.realpathSync(target));
  if (!realPath) return reject('not_found', '文件不存在或不可访问');
  const relPath = relativeInside(real, realPath);
  if (relPath === null) return reject('outside_workspace', '文件不在工作区内');
  if (!relPath) return reject('not_a_file', '不能把工作区根目录当成果');
  if (attempt(() => fs.accessSync(realPath, fs.constants.R_OK)) === null) return unreadable();
  return { ok: true, file: { name: path.basename(realPath), relPath, kind, size: stat.size }, realPath };
}

/** The same check, and the digest of the contents. */
export async function inspectArtifactFile(question: FileQuestion): Promise<ArtifactInspection> {
  const check = checkArtifactFile(question);
  if (!check.ok) return check;
  const contents = await measure(check.realPath).catch(() => null);
  if (!contents) return unreadable();
  return { ok: true, artifact: { ...check.file, ...contents }, realPath: check.realPath };
}

/** Piece by piece, beside other work: a file may be of any size, and a virus scanner may keep it for a while. */
export async function measure(file: string): Promise<{ size: number; sha256: string }> {
  const hash = createHash('sha256');
  let size = 0;
  for await (const chunk of fs.createReadStream(file, { highWaterMark: 1 << 20 })) {
    hash.update(chunk);
    size += chunk.length;
  }
  return { size, sha256: hash.digest('hex') };
}

/** Null for a type that is no artifact. */
export function artifactKindOf(name: string): ArtifactKind | null {
  return ARTIFACT_KIND_BY_EXT[path.extname(name).toLowerCase()] ?? null;
}

/**
 * The path below a folder, with "/" as separator, or null for one that leads out of it. Names at the top that begin
 * with two dots are taken for a way out.
 */
export function relativeInside(root: string, target: string): string | null {
  const relative = path.relative(root, target);
  if (relative.startsWith('..') || path.isAbsolute(relative)) return null;
  return relative.split(path.sep).join('/');
}

/** A workspace folder as it is named and as it really lies on disk; without a name the agent's own. */
export function workspaceRootOf(workspace = ''): { root: string; real: string } {
  const root = path.resolve(workspace.trim() || readWorkspaceDir());
  return { root, real: attempt(() => fs.realpathSync(root)) ?? root };
}

function reject(code: RejectionCode, message: string): Rejection {
  return { ok: false, code, message };
}

export function unreadable(): Rejection {
  return reject('not_found', '文件读不出来（可能已被删除）');
}

function attempt<T>(action: () => T): T | null {
  try {
    return action();
  } catch {
    return null;
  }
}
