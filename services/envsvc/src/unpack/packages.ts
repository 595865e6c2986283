import fs from 'node:fs';
import path from 'node:path';
import { openZipFile, sha256File } from '#artifact';
import { describeError, Refusal, textOf } from '#common';
import type { DeployPayload } from '#contracts/environment-releases';
import { downloadArtifactToCache } from './download.ts';

interface PackageFile {
  file: string;
  bytes: number;
  sha256: string;
}

/** The package that a request names: the file on this machine, else a copy that is fetched into the data folder. */
export async function findPackage(request: DeployPayload, data: string): Promise<PackageFile> {
  const found = await fileOf(request, data);
  if (await isWrapped(found.file)) {
    throw new Refusal('bad_artifact', '制品的最外层没有文件：请打开应用的文件夹，选中里面的全部文件再压缩');
  }
  return found;
}

/** Whether somebody packed the app's folder in place of what is in it: it would come up healthy and show no page. */
async function isWrapped(file: string): Promise<boolean> {
  const zip = await openZipFile(file).catch(() => null); // what is no archive has no folders
  await zip?.close();
  return Boolean(zip && !zip.names.some((name) => /^[^./\\][^/\\]*$/.test(name)));
}

async function fileOf(request: DeployPayload, data: string): Promise<PackageFile> {
  const expected = textOf(request.sha256).toLowerCase();
  const url = textOf(request.artifactUrl);
  const file = textOf(request.artifact);
  if (url && !isReadable(file)) return fetchPackage(url, path.join(data, 'artifacts-cache'), expected);
  if (!isReadable(file)) throw new Refusal('artifact_not_found', `制品不存在：${file || '（空）'}`);
  const stat = fs.statSync(file);
  if (!stat.isFile() || stat.size === 0) throw new Refusal('bad_artifact', '制品不是文件或大小为 0');
  const sha256 = await sha256File(file);
  if (expected && expected !== sha256) {
    const message = `sha256 不匹配：期望 ${expected.slice(0, 12)}…，实际 ${sha256.slice(0, 12)}…`;
    throw new Refusal('bad_artifact', message);
  }
  return { file, bytes: stat.size, sha256 };
}

/** What can't be read counts as missing: the path may come from another machine. */
function isReadable(file: string): boolean {
  try {
    fs.accessSync(file, fs.constants.R_OK);
    return true;
  } catch {
    return false;
  }
}

/** It is measured and checked as it arrives. */
async function fetchPackage(url: string, cache: string, sha256: string): Promise<PackageFile> {
  try {
    return await downloadArtifactToCache(url, cache, sha256);
  } catch (error) {
    throw new Refusal('artifact_download_failed', describeError(error));
  }
}
