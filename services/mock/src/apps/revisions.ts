import { createHash } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import {
  breather,
  describeError,
  documentStore,
  isRecord,
  numberOf,
  Refusal,
  recordsIn,
  setAside,
  textOf,
} from '#common';
import type { CreatedRevision } from '#contracts/app-work';
import type { Revision, RevisionIndex } from '#contracts/apps';
import { type AppFile, inTurn, listFiles, type WorkspaceApp } from './folders.ts';
import { appIdOf, readManifest } from './identity.ts';

/** How many revisions stay that no adoption has frozen. */
const KEPT_REVISIONS = 20;

const revisionsFolder = ({ folder }: WorkspaceApp) => path.join(folder, '.revisions');
const indexFile = (app: WorkspaceApp) => path.join(revisionsFolder(app), 'index.json');

export function revisionStore(app: WorkspaceApp) {
  return documentStore(indexFile(app), normalizeIndex, { damaged: 'set-aside' });
}

export function readRevisions(app: WorkspaceApp): RevisionIndex {
  return revisionStore(app).read();
}

/** Where the files of a revision lie. */
export function revisionFolder(app: WorkspaceApp, rev: number): string {
  return path.join(revisionsFolder(app), `rev-${String(rev).padStart(4, '0')}`);
}

function normalizeIndex(found: unknown = { revisions: [] }): RevisionIndex | null {
  if (!isRecord(found) || !Array.isArray(found.revisions)) return null;
  const revisions = recordsIn(found.revisions)
    .map(normalizeRevision)
    .sort((a, b) => a.rev - b.rev);
  return { appId: textOf(found.appId), latest: revisions.at(-1)?.rev ?? 0, revisions };
}

function normalizeRevision(entry: Record<string, unknown>): Revision {
  return {
    rev: numberOf(entry.rev) || 0,
    at: textOf(entry.at) || null,
    sha256: textOf(entry.sha256),
    files: numberOf(entry.files) || 0,
    bytes: numberOf(entry.bytes) || 0,
    summary: textOf(entry.summary),
    base: entry.base ?? null,
    frozen: Boolean(entry.frozen),
  };
}

/** What belongs to the app itself: without the client's ledger and what the agent left from trying it out. */
export function snapshotFiles({ folder }: WorkspaceApp): AppFile[] {
  return listFiles(folder)
    .filter(({ rel }) => rel !== 'adopted.json' && !/^tests?\//.test(rel))
    .sort((a, b) => (a.rel < b.rel ? -1 : 1));
}

/** The digest of names and contents. */
export async function snapshotSha({ folder }: WorkspaceApp, files: AppFile[]): Promise<string> {
  const hash = createHash('sha256');
  const pause = breather();
  for (const { rel } of files) {
    hash
      .update(`${rel}\n`)
      .update(fs.readFileSync(path.join(folder, rel)))
      .update('\n');
    await pause();
  }
  return hash.digest('hex');
}

/** Freezes the app as it stands. Without a change since the newest revision, that one is the answer. */
export function createRevision(
  app: WorkspaceApp,
  given: { summary?: unknown; base?: unknown } = {},
): Promise<CreatedRevision> {
  return inTurn(app, async () => {
    const files = snapshotFiles(app);
    if (files.length === 0) throw new Refusal('empty_app', '工作副本没有文件，无法拍修订');
    const sha256 = await snapshotSha(app, files).catch(failed('snapshot_failed', '修订快照写入失败'));
    const before = readRevisions(app);
    const newest = before.revisions.at(-1);
    if (newest?.sha256 === sha256) return { ...told(newest), unchanged: true };
    const rev = before.latest + 1;
    const revision: Revision = {
      rev,
      at: new Date().toISOString(),
      sha256,
      files: files.length,
      bytes: files.reduce((sum, { size }) => sum + size, 0),
      summary: textOf(given.summary) || `修订 ${rev}`,
      base: given.base ?? null,
      frozen: false,
    };
    await copyFiles(app, files, rev).catch(failed('snapshot_failed', '修订快照写入失败'));
    await record(app, revision).catch(failed('index_write_failed', '修订索引写入失败'));
    return told(revision);
  });
}

function failed(reason: string, what: string): (error: unknown) => never {
  return (error) => {
    throw new Refusal(reason, `${what}：${describeError(error)}`);
  };
}

function told({ frozen: _, base: __, ...revision }: Revision): CreatedRevision {
  return revision;
}

async function copyFiles(app: WorkspaceApp, files: AppFile[], rev: number): Promise<void> {
  // Copies that a damaged index no longer names stay together with it: their numbers begin anew.
  if (rev === 1 && fs.existsSync(indexFile(app))) setAside(revisionsFolder(app));
  const target = revisionFolder(app, rev);
  fs.rmSync(target, { recursive: true, force: true }); // a copy that failed half-way may have left something
  const pause = breather();
  for (const { rel } of files) {
    const copy = path.join(target, rel);
    fs.mkdirSync(path.dirname(copy), { recursive: true });
    fs.copyFileSync(path.join(app.folder, rel), copy);
    await pause();
  }
}

function record(app: WorkspaceApp, revision: Revision): Promise<void> {
  return revisionStore(app).change((index) => {
    index.appId ||= appIdOf(readManifest(app), app.name);
    index.revisions.push(revision);
    index.latest = revision.rev;
    applyRevisionRetention(app, index);
  });
}

/** Removes the oldest revisions beyond the limit. One whose files can't be removed stays in the index as well. */
export function applyRevisionRetention(app: WorkspaceApp, index: RevisionIndex): void {
  const loose = index.revisions.filter(({ frozen }) => !frozen);
  let excess = loose.length - KEPT_REVISIONS;
  for (const { rev } of loose) {
    if (excess <= 0) return;
    try {
      fs.rmSync(revisionFolder(app, rev), { recursive: true, force: true });
    } catch {
      continue;
    }
    index.revisions = index.revisions.filter((revision) => revision.rev !== rev);
    excess--;
  }
}

/** The revisions of an app, which gets its first one now if it has none. */
export async function ensureRevision(app: WorkspaceApp): Promise<RevisionIndex> {
  if (readRevisions(app).latest === 0) await createRevision(app, { summary: '初始版本' });
  return readRevisions(app);
}

/** What people see of an app's revisions. One that holds nothing yet has none. */
export async function revisionsOf(app: WorkspaceApp): Promise<RevisionIndex & { name: string }> {
  const empty = readRevisions(app).latest === 0 && listFiles(app.folder).length === 0;
  const { appId, latest, revisions } = empty ? readRevisions(app) : await ensureRevision(app);
  return { name: app.name, appId: appId || appIdOf(readManifest(app), app.name), latest, revisions: [...revisions] };
}
