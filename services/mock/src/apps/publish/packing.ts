/*
 * Turns an app's folder into one package in the workspace's `dist` folder. The manifest is put
 * together from `app.json`, the caller's names and defaults, and is validated before any content
 * is read, so a refused app leaves no package. It becomes the first entry, and the files follow in
 * an order that doesn't depend on how the disk lists them.
 */
import fs from 'node:fs';
import path from 'node:path';
import { buildZip, sha256Hex } from '#artifact';
import { breather, Refusal, replaceFile, resolveInside, textOf } from '#common';
import type { AppManifest } from '#contracts/apps';
import { validateManifest } from '#contracts/manifest';
import { readWorkspaceDir, servicesConfig } from '#profile';
import { type AppFile, findApp, listFiles, safeName } from '../folders.ts';
import { appIdOf, readManifest } from '../identity.ts';

export interface PackedApp {
  appId: string;
  version: string;
  /** Where the package lies, in the workspace's `dist` folder. */
  file: string;
  sha256: string;
  size: number;
  bytes: Buffer;
  manifest: AppManifest;
}

/**
 * Builds the package of an app as it stands, under the given identity and version or its own. The same files give the
 * same bytes.
 */
export async function packWorkspaceApp(
  name: string,
  named: { appId?: string; version?: string } = {},
): Promise<PackedApp> {
  const app = findApp(name);
  if (!app) throw new Refusal('app_not_found', '应用不存在');
  const files = listFiles(app.folder);
  // A missing or damaged `app.json` counts as an empty one, so defaults fill the manifest.
  const manifest = packageManifest(readManifest(app) ?? {}, app.name, files, named);
  const [appId, version] = [String(manifest.appId), String(manifest.version)];
  const faults = validateManifest(manifest, appId, version, 'app');
  // The first fault becomes the reason that programs read; the message lists them all.
  if (faults[0]) throw new Refusal(faults[0], `清单校验失败：${faults.join('、')}`);
  const entries = [{ name: 'manifest.json', data: Buffer.from(JSON.stringify(manifest, null, 2)) }];
  const pause = breather();
  for (const { rel } of packedFiles(files)) {
    entries.push({ name: rel, data: fs.readFileSync(path.join(app.folder, rel)) });
    await pause();
  }
  const bytes = buildZip(entries);
  const file = packageFile(appId, version);
  // The same identity and version give the same path, so a new build takes the place of the former
  // one.
  replaceFile(file, bytes);
  return { appId, version, file, sha256: sha256Hex(bytes), size: bytes.length, bytes, manifest };
}

/** Both names come from the agent or from a caller. */
function packageFile(appId: string, version: string): string {
  const folder = path.join(readWorkspaceDir(), 'dist');
  // `safeName` turns separators into `_` and strips leading dots: `../../out` and `..\1` give
  // `_.._out-_1.vapp`. `resolveInside` then has the last word on whether that lies in `dist`.
  const file = resolveInside(folder, `${safeName(appId)}-${safeName(version)}.vapp`);
  if (file) return file;
  throw new Refusal('bad_package_name', `应用 ID 或版本号不能用作文件名：${appId} ${version}`);
}

/** What travels: not the client's own ledger and manifest, nor what the agent left from trying the app out. */
function packedFiles(files: AppFile[]): AppFile[] {
  // The pattern covers the whole path, so `docs/app.json` travels while `app.json` at the top
  // doesn't. Leaving out a top-level `manifest.json` also keeps that name free for the generated
  // one. Where `localeCompare` calls two different names equal, code units decide, which keeps the
  // order fixed.
  return files
    .filter(({ rel }) => !/^(app\.json|manifest\.json|adopted\.json|tests?\/.*)$/s.test(rel))
    .sort((a, b) => a.rel.localeCompare(b.rel) || (a.rel < b.rel ? -1 : 1));
}

function packageManifest(
  own: AppManifest,
  name: string,
  files: AppFile[],
  named: { appId?: string; version?: string },
): AppManifest {
  // `arkts` is the workspace's word for `harmony`. An unknown type passes through, for the
  // validation to refuse.
  const type = own.type === 'arkts' ? 'harmony' : own.type || 'web';
  const native = type === 'harmony' || type === 'android';
  const dataKeyId = textOf(own.dataKeyId) || servicesConfig().systemKeyId;
  // The app's own fields come first, so the computed ones replace them and extras such as `note`
  // survive. `??` keeps an `externalBuild` of `false`.
  return {
    ...own,
    appId: textOf(named.appId) || appIdOf(own, name),
    name: own.name || name,
    version: textOf(named.version) || textOf(own.version) || '1.0.0',
    type,
    entry: own.entry || entryAmong(files),
    ...(native && { externalBuild: own.externalBuild ?? true }),
    requestedCapabilities: capabilitiesOf(own),
    ...(dataKeyId && { dataKeyId }),
  };
}

function entryAmong(files: AppFile[]): string {
  const first = (ending: RegExp) => files.find(({ rel }) => ending.test(rel))?.rel;
  // HTML wins wherever it stands in the list: `Index.ets` beside `web/index.html` gives the
  // latter.
  return first(/\.html?$/i) ?? first(/\.ets$/) ?? 'index.html';
}

/** The workspace writes `device_list`, the market `device.list`. */
function capabilitiesOf({ requestedCapabilities, capabilities }: AppManifest): string[] {
  // The first field that holds an array counts, even an empty one; the default applies only when
  // neither does.
  const ids = [requestedCapabilities, capabilities].find(Array.isArray) ?? ['device.list'];
  // Only the prefix changes: `device_get_properties` becomes `device.get_properties`, and `x_y`
  // stays.
  return ids.map((id: unknown) => String(id ?? '').replace(/^device_/, 'device.'));
}
