import type { KeyObject } from 'node:crypto';
import fs from 'node:fs';
import { firstBytes, Refusal } from '#common';
import type { ClientRelease } from '#contracts/releases';
import type { ReceivedFile } from '#server';
import { validateUpload } from '../state.ts';
import {
  appendAudit,
  artifactFile,
  artifactName,
  changeLedger,
  listReleases,
  readRelease,
  writeRelease,
} from '../store.ts';
import { refuseFor } from './checks.ts';
import { checkSignature, type Details, newRelease } from './new-release.ts';

/** A development build comes into the ledger with its bytes, or as a note of what lies in the object storage. */
interface Build {
  version: string;
  platform: string;
  /** Base64 of the signature over the digest. */
  signature: string;
  details: Details;
  actor: string;
}

export interface Upload extends Build {
  /** The uploader's own name of the file. */
  fileName: string;
  /** Whether a development build of this version may be replaced. */
  overwrite: boolean;
}

export interface Registration extends Build, Pick<ClientRelease, 'file' | 'originalName' | 'size' | 'sha256'> {}

/**
 * Whether an upload may take its place; gives the build that it replaces. Asked before the installer is received, which
 * takes minutes, and again afterwards.
 */
export async function checkUpload(
  root: string,
  { version, platform, overwrite }: Pick<Upload, 'version' | 'platform' | 'overwrite'>,
): Promise<ClientRelease | null> {
  refuseFor(validateUpload({ version, platform, releases: await listReleases(root) }));
  const earlier = await readRelease(root, version);
  if (earlier && !overwrite) {
    throw new Refusal('already_exists', `${version} 已存在；确认重传请带 X-Release-Overwrite: 1`);
  }
  return earlier;
}

/** Takes in an installer that has arrived whole. */
export async function acceptUpload(
  root: string,
  upload: Upload,
  received: ReceivedFile,
  trustKey: KeyObject | null,
): Promise<ClientRelease> {
  const { version, platform, fileName, details, actor } = upload;
  const { size, sha256 } = received;
  const ending = /\.zip$/i.test(fileName) ? '.zip' : '.exe';
  if (size === 0) throw new Refusal('empty_body', '请求体为空；请在 body 里放安装包原始字节');
  if (platform.startsWith('win')) checkKind(received.file, ending);
  const signature = checkSignature(trustKey, sha256, {
    given: upload.signature,
    signer: details.signedBy || details.actor,
    refusal: '签名校验失败：请用本环境私钥对 sha256 十六进制串签名，并放在 X-Release-Signature',
  });
  const file = artifactName(version, platform, ending);
  const draft = newRelease(
    { version, platform, storage: 'local', file, originalName: fileName || file, size, sha256, ...signature },
    details,
    { action: 'upload', version, actor, size, sha256 },
  );
  const release = await changeLedger(root, async () => {
    const earlier = await checkUpload(root, upload);
    received.keep(artifactFile(root, version, file));
    const written = await writeRelease(root, { ...draft, createdAt: earlier?.createdAt ?? draft.createdAt });
    if (earlier && earlier.file !== file) fs.rmSync(artifactFile(root, version, earlier.file), { force: true });
    await appendAudit(root, { action: 'upload', version, actor, sha256, size, trusted: written.trusted });
    return written;
  });
  log('上传', release);
  return release;
}

/** Notes an installer whose bytes never pass through here. */
export async function registerRelease(
  root: string,
  registration: Registration,
  trustKey: KeyObject | null,
): Promise<ClientRelease> {
  const { version, platform, details, actor, file, originalName, size, sha256 } = registration;
  const release = await changeLedger(root, async () => {
    const releases = await listReleases(root);
    refuseFor(validateUpload({ version, platform, releases }));
    if (await readRelease(root, version)) throw new Refusal('already_exists', `${version} 已存在`);
    const signature = checkSignature(trustKey, sha256, {
      given: registration.signature,
      signer: details.signedBy,
      refusal: '签名校验失败：请对 sha256 十六进制串签名，放在 body.signature',
    });
    const draft = newRelease(
      { version, platform, storage: 'r2', file, originalName, size, sha256, ...signature },
      details,
      { action: 'register', version, actor, sha256, size, storage: 'r2' },
    );
    await markOverwritten(root, draft, releases);
    const written = await writeRelease(root, draft);
    await appendAudit(root, { action: 'register', version, actor, sha256, size, storage: 'r2' });
    return written;
  });
  log('登记（R2）', release);
  return release;
}

/**
 * All builds of a line share one place in the object storage. The bytes of the earlier ones are gone from there, or will
 * be in a moment; only those that were the same are still good.
 */
async function markOverwritten(root: string, newest: ClientRelease, releases: ClientRelease[]): Promise<void> {
  const inItsPlace = ({ storage, base, file }: ClientRelease) =>
    storage === 'r2' && base === newest.base && file === newest.file;
  for (const { overwrittenBy, ...earlier } of releases.filter(inItsPlace)) {
    if (earlier.sha256 !== newest.sha256) await writeRelease(root, { ...earlier, overwrittenBy: newest.version });
    else if (overwrittenBy) await writeRelease(root, earlier);
  }
}

const KINDS = {
  '.zip': { head: 'PK', refusal: '文件头不是 ZIP（PK）' },
  '.exe': { head: 'MZ', refusal: '文件头不是 MZ，不是 Windows 可执行文件（请勿上传压缩包或改名文件）' },
};

/** A renamed file of another kind would only be noticed on the desks. */
function checkKind(file: string, ending: keyof typeof KINDS): void {
  const { head, refusal } = KINDS[ending];
  if (firstBytes(file, head.length).toString('latin1') !== head) throw new Refusal('not_a_windows_executable', refusal);
}

function log(what: string, { version, size, sha256, trusted }: ClientRelease): void {
  console.log(`[release] ${what} ${version} ${size}B sha256=${sha256.slice(0, 12)}… trusted=${trusted}`);
}
