/*
 * Unpacks a stored package into a temporary folder, runs the scanner over it and reduces its JSON
 * to three counts. `scanVersion` leads: `unpack` writes the entries, `search` runs the scanner and
 * reads its report, and both throw when something fails. One catch turns those errors into a
 * report with `ok: false`, so callers must look at `ok` and not wait for a rejection. The folder
 * lives only as long as the call.
 */
import { createWriteStream } from 'node:fs';
import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { openZipFile, type ZipFile } from '#artifact';
import { cutUnits, describeError, isInside, isRecord, parseJson, recordsIn, runChild } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import { storedArtifactPath } from '../../store.ts';

interface About {
  appId: string;
  version: string;
}

/** What the scanner found in a package, why there was nothing to scan, or what went wrong. */
type ScanReport =
  | (About & { ok: true; sha256: string; skipped: true; reason: 'raw_artifact'; message: string })
  | (About &
      Findings & {
        ok: true;
        sha256: string;
        files: number;
        /**
         * The scanner's run alone; unpacking is not included.
         */
        elapsedMs: number;
        scanners: string[];
        vuln: 'enabled';
        tool: 'trivy';
      })
  | (About & { ok: false; tool: 'trivy'; error: string });

/**
 * Totals over all results of a report; vulnerabilities of other severities are not counted.
 */
interface Findings {
  /** Vulnerabilities. */
  high: number;
  critical: number;
  secrets: number;
}

const SCANNER = '/usr/local/bin/trivy';
/**
 * Split at each space before use, so no single argument may contain one; the folder is added
 * separately.
 */
const SCANNER_ARGS =
  'fs --scanners vuln,secret --skip-db-update --cache-dir /opt/trivy-cache --no-progress --format json';
const TIME_LIMIT_MS = 180_000;
const MOST_OUTPUT = 64 << 20;
/** Of all files together: a package of a few kilobytes can unpack to more than any disk holds. */
const MOST_UNPACKED = 2 ** 30;
/** An installer or a page is no package at all. */
const ARCHIVES = ['.vapp', '.zip', '.apk', '.hap'];

/** Unpacks a package and has it searched for vulnerabilities and secrets. Whatever goes wrong is no clean scan. */
export async function scanVersion(dataRoot: string, meta: VersionMeta, scanner = SCANNER): Promise<ScanReport> {
  const { appId, version, sha256, artifactFormat = 'vapp' } = meta;
  const file = storedArtifactPath(dataRoot, meta);
  const about = { ok: true, appId, version, sha256 } as const;
  // The stored file's extension decides, not `artifactFormat`, which only appears in the log.
  if (!ARCHIVES.includes(path.extname(file))) {
    console.log(`[market] 扫描跳过 ${appId}@${version}（非 zip 制品，format=${artifactFormat}）`);
    return { ...about, skipped: true, reason: 'raw_artifact', message: '原生制品不是 zip，跳过节包扫描' };
  }
  // A fresh folder for each call keeps scans that run at the same time apart.
  const folder = await fs.mkdtemp(path.join(os.tmpdir(), 'qz-scan-'));
  try {
    const files = await unpack(file, folder);
    const startedAt = performance.now();
    const findings = await search(scanner, folder);
    const elapsedMs = Math.round(performance.now() - startedAt);
    const found = Object.entries({ files, ...findings }).map(([name, count]) => `${name}=${count}`);
    console.log(`[market] 扫描 ${appId}@${version} ${found.join(' ')} ${elapsedMs}ms`);
    return { ...about, ...findings, files, elapsedMs, scanners: ['vuln', 'secret'], vuln: 'enabled', tool: 'trivy' };
  } catch (fault) {
    const error = describeError(fault);
    console.error(`[market] 扫描失败 ${appId}@${version}: ${cutUnits(error, 200)}`);
    return { ok: false, appId, version, tool: 'trivy', error: cutUnits(error, 500) };
  } finally {
    // An error thrown here would replace the report that is being returned, so a failed removal is
    // ignored.
    await fs.rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/** Gives the number of files. Names that lead out of the folder are passed over. */
async function unpack(file: string, folder: string): Promise<number> {
  const zip = await openZipFile(file);
  try {
    // `left` is what remains for the entries to come: after 700 MiB it is 324 MiB, and a next
    // entry of 400 MiB ends the scan.
    let [files, left] = [0, MOST_UNPACKED];
    for (const name of zip.names) {
      const target = targetOf(folder, name);
      if (!target) continue;
      left -= await write(zip, name, target, left);
      files++;
    }
    return files;
  } finally {
    await zip.close();
  }
}

function targetOf(folder: string, name: string): string | null {
  const place = name.replaceAll('\\', '/');
  // An absolute name makes `resolve` drop the folder, /etc/x staying /etc/x, which is why
  // `isInside` is asked as well.
  const target = path.resolve(folder, place);
  const isFile = !place.endsWith('/') && !place.includes('..') && target !== folder;
  return isFile && isInside(folder, target) ? target : null;
}

async function write(zip: ZipFile, name: string, target: string, most: number): Promise<number> {
  const { size, stream } = await zip.entry(name);
  // Checked before anything is created on disk; an entry that exactly fills the remainder still
  // passes.
  if (size > most) throw new Error(`zip_entry_too_large:${name}`);
  // Directory entries are skipped, so parent folders are made here as files need them.
  await fs.mkdir(path.dirname(target), { recursive: true });
  await pipeline(stream(), createWriteStream(target));
  return size;
}

async function search(scanner: string, folder: string): Promise<Findings> {
  const child = await runChild(scanner, [...SCANNER_ARGS.split(' '), folder], {
    cwd: os.tmpdir(), // it looks for its settings there, and must be able to read the folder
    env: { PATH: process.env.PATH, HOME: process.env.HOME, TMPDIR: process.env.TMPDIR }, // none of the market's tokens
    timeoutMs: TIME_LIMIT_MS,
    maxOutput: MOST_OUTPUT,
    stopAtMax: true,
  });
  // The first reason that isn't empty wins: the failure to run, then time or output limits, then
  // what the scanner wrote to stderr, and last its exit code.
  if (!child.ok) throw new Error(child.error || reasonOf(child) || child.stderr.trim() || `exit ${child.code}`);
  const report = parseJson(child.stdout);
  // Without this, output that can't be parsed would pass for a report with zero findings.
  if (!isRecord(report)) throw new Error('the scanner gave no readable report');
  const results = recordsIn(report.Results);
  // A result without vulnerabilities may have null here, which `recordsIn` turns into nothing to
  // count.
  const severities = results.flatMap(({ Vulnerabilities }) =>
    recordsIn(Vulnerabilities).map(({ Severity }) => Severity),
  );
  return {
    high: severities.filter((severity) => severity === 'HIGH').length,
    critical: severities.filter((severity) => severity === 'CRITICAL').length,
    secrets: results.reduce((sum, { Secrets }) => sum + (Array.isArray(Secrets) ? Secrets.length : 0), 0),
  };
}

/**
 * An empty string lets the caller go on to stderr; a timeout is named before too much output.
 */
function reasonOf({ timedOut, stopped }: { timedOut: boolean; stopped: boolean }): string {
  if (timedOut) return `the scanner took longer than ${TIME_LIMIT_MS / 1000} s`;
  return stopped ? 'the scanner wrote too much' : '';
}
