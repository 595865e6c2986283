import fs from 'node:fs';
import path from 'node:path';
import { patiently, replaceJson } from '#common';
import type { ClientRelease } from '#contracts/releases';
import { setCurrent } from './current.ts';
import { artifactDir, artifactName, releaseFile, supersededDir } from './places.ts';
import { listReleases, readRelease, removeRecord, writeRelease } from './records.ts';
import { baseVersion } from './versions.ts';

/**
 * Gives a build its next version, with whatever else changes in the same step. The installer's bytes stay what they are.
 * A release that is published so becomes the current one of its platform.
 *
 * The old record goes last: until then nothing is lost, and after a crash `finishRenames` ends what was begun.
 */
export async function renameRelease(
  root: string,
  record: ClientRelease,
  nextVersion: string,
  change: Omit<Partial<ClientRelease>, 'history'> = {},
  event: Omit<HistoryEntry, 'at'> | null = null,
): Promise<ClientRelease> {
  const { version: from, storage, platform, file } = record;
  const at = new Date().toISOString();
  const next: ClientRelease = {
    ...record,
    ...change,
    version: nextVersion,
    base: baseVersion(nextVersion),
    file: storage === 'r2' ? file : artifactName(nextVersion, platform, path.extname(file)),
    history: [
      ...historyOf(record),
      { at, action: 'rename', from, to: nextVersion },
      ...(event ? [{ at, ...event } as HistoryEntry] : []),
    ],
  };
  if (storage !== 'r2') await shareArtifacts(root, record, next);
  const written = await writeRelease(root, next);
  await finishRename(root, from, written);
  return written;
}

type HistoryEntry = ClientRelease['history'][number];

const historyOf = ({ history }: ClientRelease) => (Array.isArray(history) ? history : []);

async function finishRename(root: string, from: string, next: ClientRelease): Promise<void> {
  if (next.status === 'published') await setCurrent(root, next.platform, next.version);
  removeRecord(root, from);
  fs.rmSync(artifactDir(root, from), { recursive: true, force: true });
}

/** Ends the renames that a crash interrupted: both records are there then, and tell of the same upload. */
export async function finishRenames(root: string): Promise<void> {
  const releases = await listReleases(root);
  for (const next of releases) {
    const from = historyOf(next).findLast(({ action }) => action === 'rename')?.from;
    const old = releases.find(({ version, createdAt }) => version === from && createdAt === next.createdAt);
    if (old) await finishRename(root, old.version, next);
  }
}

/** Puts the installer, and what lies beside it, into the next version's folder as well. */
async function shareArtifacts(root: string, record: ClientRelease, next: ClientRelease): Promise<void> {
  const [from, to] = [artifactDir(root, record.version), artifactDir(root, next.version)];
  const installer = path.join(from, record.file);
  if (!fs.existsSync(installer)) throw new Error(`${installer} is missing`);
  fs.rmSync(to, { recursive: true, force: true }); // what a crash may have left under a number that nobody has
  fs.mkdirSync(to, { recursive: true });
  for (const name of fs.readdirSync(from)) {
    await share(path.join(from, name), path.join(to, name === record.file ? next.file : name));
  }
}

/** A second name for the same bytes; a copy on a disk that knows no such thing. */
async function share(from: string, to: string): Promise<void> {
  await fs.promises.link(from, to).catch(() => fs.promises.cp(from, to, { recursive: true }));
}

interface ArchiveOptions {
  /** What the archive folder is called; the version and the time when not given. */
  tag?: string;
  reason: string;
}

/** Moves a release with its bytes out of the ledger, which frees its number. Gives the archive's folder. */
export async function archiveRelease(root: string, version: string, { tag, reason }: ArchiveOptions): Promise<string> {
  const at = new Date().toISOString();
  const archive = supersededDir(root, tag ?? `${version}-${at.replace(/[:.]/g, '-')}`);
  const record = await readRelease(root, version);
  fs.mkdirSync(path.join(archive, 'artifacts'), { recursive: true });
  if (record) {
    const archived: ClientRelease = {
      ...record,
      supersededAt: at,
      supersededReason: reason,
      status: 'offline',
      offlineAt: at,
      offlineReason: `superseded: ${reason}`,
      history: [...historyOf(record), { at, action: 'supersede', version, reason }],
    };
    replaceJson(path.join(archive, path.basename(releaseFile(root, version))), archived);
  }
  const bytes = artifactDir(root, version);
  if (fs.existsSync(bytes)) patiently(() => fs.renameSync(bytes, path.join(archive, 'artifacts', version)));
  removeRecord(root, version);
  return archive;
}

/** Only the service's own copy goes; what lies in the object storage stays there. */
export async function deleteRelease(root: string, version: string): Promise<void> {
  removeRecord(root, version);
  fs.rmSync(artifactDir(root, version), { recursive: true, force: true });
}
