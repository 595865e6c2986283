/*
 * Registers application packages in a journal and finds them again by build id or by hash.
 * `registerBuild` takes file, size and hash from `findPackage`, and only when no record has that
 * hash does it open the archive, compare the manifest with the request and append a record. The
 * refusals come before the append, so a refused package leaves no record.
 */
import fs from 'node:fs';
import { openZip, readJsonEntry } from '#artifact';
import { asRecord, describeError, type Journal, newId, Refusal, serial, textOf } from '#common';
import type { BuildRecord, DeployPayload } from '#contracts/environment-releases';
import type { Parts } from '../parts.ts';
import { findPackage } from '../unpack/packages.ts';

const MOST_BUILDS = 100_000;

export async function findBuild(builds: Journal<BuildRecord>, buildId: string): Promise<BuildRecord | undefined> {
  return findWhere(builds, (build) => build.buildId === buildId);
}

/**
 * Gives undefined when nothing matches, as the first item of an empty list.
 */
async function findWhere(builds: Journal<BuildRecord>, match: (build: BuildRecord) => boolean) {
  return (await builds.newest({ match, limit: 1, lines: MOST_BUILDS }))[0];
}

/** Registers a package, once: `isNew` is false for one that is known already. */
export async function registerBuild(
  { builds, settings }: Parts,
  body: DeployPayload,
): Promise<{ build: BuildRecord; isNew: boolean }> {
  const { file, bytes, sha256 } = await findPackage(body, settings.data);
  const appId = textOf(body.appId);
  // Lookup and append share one turn per journal file. Without it, two requests with the same
  // package could both find nothing and register it twice.
  return serial(`build:${builds.file}`, async () => {
    const known = await findWhere(builds, (build) => build.sha256 === sha256);
    if (known) {
      // A request that names no app accepts the app under which the package is known; one that
      // names another app is refused.
      if (!appId || appId === known.appId) return { build: known, isNew: false };
      const message = `同一制品已登记为 ${known.appId}@${known.version}，与请求 ${appId} 不一致`;
      throw new Refusal('manifest_app_id_mismatch', message);
    }
    const { names, manifest } = await inspectArtifact(file);
    const build: BuildRecord = {
      buildId: newId('bld_', 4),
      at: new Date().toISOString(),
      artifact: file,
      sha256,
      size: bytes,
      ...identityOf(manifest, appId, textOf(body.version)),
      ...runnableOf(manifest, names),
      entries: names.length,
      manifest,
    };
    builds.append(build);
    return { build, isNew: true };
  });
}

/**
 * 1 << 20 is 1,048,576 bytes, the bound handed to the reader of the manifest.
 */
const MOST_MANIFEST_BYTES = 1 << 20;

/**
 * Whatever fails here, from reading the file to parsing the manifest, ends in the same refusal,
 * with the cause in its message.
 */
async function inspectArtifact(file: string): Promise<{ names: string[]; manifest: Record<string, unknown> }> {
  try {
    const zip = openZip(await fs.promises.readFile(file));
    return { names: zip.names, manifest: asRecord(readJsonEntry(zip, 'manifest.json', MOST_MANIFEST_BYTES)) };
  } catch (error) {
    throw new Refusal('bad_artifact', `制品不是合法的 .vapp：${describeError(error)}`);
  }
}

/**
 * The request may leave app and version out, but what it gives must equal the manifest. Asked for
 * `2.0.0` with `1.0.0` in the manifest, it refuses; asked for nothing, it takes `1.0.0`. A
 * manifest that lacks either one is refused whatever was asked.
 */
function identityOf(manifest: Record<string, unknown>, askedApp: string, askedVersion: string) {
  const own = { appId: textOf(manifest.appId), version: textOf(manifest.version) };
  const appId = askedApp || own.appId;
  const version = askedVersion || own.version;
  if (!appId || appId !== own.appId) {
    const message = `appId 与清单不一致（请求 ${appId} / 清单 ${own.appId || '—'}）`;
    throw new Refusal('manifest_app_id_mismatch', message);
  }
  if (!version || version !== own.version) {
    const message = `版本与清单不一致（请求 ${version} / 清单 ${own.version || '—'}）`;
    throw new Refusal('manifest_version_mismatch', message);
  }
  return { appId, version };
}

/**
 * A missing type counts as `web`. A missing entry becomes null, which is accepted for other types
 * but not for `cs`.
 */
function runnableOf(manifest: Record<string, unknown>, names: string[]) {
  const type = textOf(manifest.type) || 'web';
  const entry = textOf(manifest.entry) || null;
  const externalBuild = manifest.externalBuild === true;
  if ((type === 'harmony' || type === 'android') && !externalBuild) {
    throw new Refusal('external_build_required', `${type} 制品需声明 externalBuild:true`);
  }
  // Names are compared exactly, so `./main.js` is not found where the archive lists `main.js`.
  if (entry && !names.includes(entry)) {
    throw new Refusal('artifact_missing_entry', `制品里找不到入口文件：${entry}`);
  }
  if (type === 'cs' && !entry) throw new Refusal('artifact_missing_entry', 'CS 应用必须声明 entry');
  return { type, entry, externalBuild };
}
