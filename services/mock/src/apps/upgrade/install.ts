/*
 * Brings an app to the market's newest published version in stages, each of which can end the
 * upgrade with a refusal that names a reason or marks the market as offline. The local facts and
 * the market's list settle whether there is anything to do; then package and signature are
 * fetched, checked in memory and turned into an opened package. Only after that does the work
 * enter the app's turn, where a new folder is built, the old one is backed up and the two are
 * swapped.
 */
import fs from 'node:fs';
import path from 'node:path';
import { loadPublicKeys, openZip, readJsonEntry, sha256Hex, verifyAny, type ZipReader } from '#artifact';
import { asRecord, describeError, type FetchResult, isInside, textOf, transfer } from '#common';
import type { Upgrade } from '#contracts/app-work';
import type { AppManifest } from '#contracts/apps';
import { marketTokenFor } from '../../accounts/market-session.ts';
import * as variables from '../../variables.ts';
import { inTurn, safeName } from '../folders.ts';
import { buildApp, putAppInPlace } from '../swap.ts';
import { snapshot } from './backups.ts';
import { type LocalApp, localFacts, readLocalApp } from './local-app.ts';
import { isUpgrade, latestPublished, type PublishedVersion, upgradeMarket } from './updates.ts';

/** No package that a market takes comes near this. */
const LARGEST_PACKAGE = 1 << 30;

/**
 * Covers the failures with a reason and those marked offline. Successful stages return objects
 * without an `ok` field, so `'ok' in` tells the two apart.
 */
type Refused = Extract<Upgrade, { ok: false }>;

/** Installs the newest published version of an app. Whatever is refused or fails leaves the app as it was. */
export async function upgradeApp(name: string, wantedAppId = ''): Promise<Upgrade> {
  const app = readLocalApp(name);
  if (!app) return refuse('app_not_found', `工作区里没有应用：${safeName(name)}`);
  const trust = variables.appTrustKey();
  if (!trust) return refuse('trust_not_configured', '未配置 APP_UPDATE_TRUST_PUB，拒绝安装未验证的包（fail-closed）');
  const appId = wantedAppId || app.appId;
  const found = await latestPublished(appId);
  if (found.offline) return { ok: false, offline: true, message: found.message };
  const { latest } = found;
  if (!latest) return refuse('no_published', '市场里没有已发布版本');
  const versions = { fromVersion: app.version, toVersion: latest.version };
  if (!isUpgrade(app, latest.version)) return { ok: true, upToDate: true, ...versions, message: '已是最新发布版' };
  const fetched = await download(appId, latest.version);
  if ('ok' in fetched) return fetched;
  const checked = check(fetched, latest, trust);
  if ('ok' in checked) return checked;
  // The facts are read anew inside the turn, since the app may have changed during the download
  // and the backup is named after the version found here.
  return inTurn(app, () => install(localFacts(app), latest, fetched.bytes, checked));
}

function refuse(reason: string, message: string): Refused {
  return { ok: false, reason, message };
}

interface Downloaded {
  bytes: Buffer;
  signature: string;
}

async function download(appId: string, version: string): Promise<Downloaded | Refused> {
  const market = upgradeMarket();
  const place = `${encodeURIComponent(appId)}/${encodeURIComponent(version)}`;
  const token = marketTokenFor(market);
  const file = await transfer(`${market}/market/dl/${place}`, {
    // Without this, the market gives people the installer inside the package.
    headers: { accept: 'application/vnd.vapp', ...(token && { 'x-davudov-token': token }) },
    silenceMs: 15_000,
    maxBytes: LARGEST_PACKAGE,
  });
  // A broken transfer counts as offline, whereas an answer with an error status is a refusal that
  // keeps the number, such as download_http_401.
  if (file.error) return interrupted(file);
  if (!file.ok) return refuse(`download_http_${file.status}`, '下载失败（可能已下架或未发布）');
  const signature = await transfer(`${market}/market/sig/${place}`, { silenceMs: 8000, maxBytes: 64 * 1024 });
  if (signature.error) return interrupted(signature);
  // A market that answers without a signature has not gone offline, so the decision is left to
  // `check`.
  return { bytes: file.bytes, signature: signature.ok ? signature.text.trim() : '' };
}

function interrupted({ detail }: FetchResult): Refused {
  return { ok: false, offline: true, message: `当前离线（下载中断：${detail}）` };
}

interface OpenPackage {
  zip: ZipReader;
  manifest: AppManifest;
}

/** Nothing is written before a package has passed this. */
function check({ bytes, signature }: Downloaded, latest: PublishedVersion, trust: string): OpenPackage | Refused {
  let keys: ReturnType<typeof loadPublicKeys>;
  try {
    keys = loadPublicKeys(trust);
  } catch (error) {
    return refuse('trust_load_failed', `信任根不可用：${describeError(error)}`);
  }
  // The signature covers the raw bytes and is verified before the archive is opened, so the zip
  // reader is given only bytes that passed.
  if (!verifyAny(keys, bytes, signature)) {
    return refuse('signature_invalid', '签名校验失败：包被篡改或不是本环境签发，已拒绝安装（原版保留）');
  }
  // The market may list no hash; then the signature alone decides.
  if (latest.sha256 && latest.sha256.toLowerCase() !== sha256Hex(bytes)) {
    return refuse('sha256_mismatch', '包哈希与市场登记不一致，已拒绝安装（原版保留）');
  }
  try {
    const zip = openZip(bytes);
    return { zip, manifest: asRecord(readJsonEntry(zip, 'manifest.json')) };
  } catch (error) {
    return refuse('bad_artifact', `.vapp 结构不合法：${describeError(error)}`);
  }
}

/**
 * Runs without an await. The new folder is complete and the backup written before the app's own
 * folder is moved, so a failure in either step leaves that folder untouched.
 */
function install(app: LocalApp, latest: PublishedVersion, bytes: Buffer, { zip, manifest }: OpenPackage): Upgrade {
  const appJson = manifestToAppJson(manifest, app.name);
  let backupDir: string;
  try {
    const fresh = buildApp((folder) => {
      unpack(zip, folder);
      // Written after unpacking, so it replaces an app.json that the package itself brings.
      fs.writeFileSync(path.join(folder, 'app.json'), `${JSON.stringify(appJson, null, 2)}\n`);
    });
    backupDir = snapshot(app, 'before-upgrade');
    putAppInPlace(fresh, app);
  } catch (error) {
    return refuse('install_failed', `安装失败，原版保留：${describeError(error)}`);
  }
  // The hash of app.json is read back from the installed folder. `files` counts the archive's
  // entries, including folders and those that `unpack` passed over.
  return {
    ok: true,
    fromVersion: app.version,
    toVersion: textOf(appJson.version) || latest.version,
    backupDir,
    manifestSha256: readLocalApp(app.name)?.manifestSha256 ?? null,
    sha256: sha256Hex(bytes),
    files: zip.names.length,
  };
}

/** Writes every file of the package; an entry whose name leads out of the folder is passed over. */
function unpack(zip: ZipReader, folder: string): void {
  for (const name of zip.names) {
    const target = path.resolve(folder, name);
    // Folder entries need no work, because each file creates its own parents.
    if (name.endsWith('/') || target === folder || !isInside(folder, target)) continue;
    fs.mkdirSync(path.dirname(target), { recursive: true });
    fs.writeFileSync(target, zip.read(name));
  }
}

/** What the workspace keeps of a package's manifest. */
export function manifestToAppJson(manifest: AppManifest, name: string): AppManifest {
  // Anything but a list counts as no capabilities. Dots become underscores: 'a.b.c' is kept as
  // 'a_b_c'.
  const ids = Array.isArray(manifest.requestedCapabilities) ? manifest.requestedCapabilities : [];
  return {
    name: manifest.name || name,
    appId: manifest.appId || name,
    version: manifest.version,
    type: manifest.type || 'web',
    entry: manifest.entry || 'index.html',
    description: manifest.description || '',
    author: manifest.author || '',
    capabilities: ids.map((id: unknown) => String(id).replaceAll('.', '_')),
    devices: manifest.devices || '',
    dataScopes: manifest.requestedScopes || null,
  };
}
