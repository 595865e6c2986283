// Puts a release of the client into the data of the public website and builds it into `dist`:
//   -Version 1.2.0 -Exe <installer> -Notes … -SiteDir <working copy of the website>
import { spawnSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { sha256File } from '#artifact';
import { isRecord, parseJsonFile, recordsIn, replaceFile } from '#common';

interface SiteRelease {
  version: string;
  date: string;
  notes: string;
  current?: boolean;
}

const { RELEASE_DOWNLOAD_BASE } = process.env;
const [version, exe, notes, siteDir] = ['-Version', '-Exe', '-Notes', '-SiteDir'].map((name) => {
  const value = process.argv[process.argv.indexOf(name, 2) + 1];
  if (!process.argv.includes(name) || value === undefined) throw new Error(`缺少 ${name}`);
  return value;
}) as [string, string, string, string];

const data = path.join(siteDir, 'data', 'client.json');
const known = fs.existsSync(data) ? parseJsonFile(data) : {};
if (!isRecord(known)) throw new Error(`${data} holds no record`);

const today = new Date();
const two = (value: number) => String(value).padStart(2, '0');
const date = `${today.getFullYear()}-${two(today.getMonth() + 1)}-${two(today.getDate())}`;
const earlier = (recordsIn(known.history) as unknown as SiteRelease[])
  .filter((one) => one.version !== version)
  .map(({ current: _, ...one }) => one);
const release: SiteRelease = { version, date, notes, current: true };
const next = {
  ...known,
  version,
  date,
  size: `${(fs.statSync(exe).size / 1048576).toFixed(1)} MB`,
  sha256: await sha256File(exe),
  download: `${RELEASE_DOWNLOAD_BASE}/artifacts/${version}/${path.basename(exe)}`,
  history: [release, ...earlier],
};
replaceFile(data, `${JSON.stringify(next, null, 2)}\n`);

const isWindows = process.platform === 'win32'; // there npm is a batch file, which only a shell runs
const built = spawnSync('npm', ['run', 'build'], { cwd: siteDir, stdio: 'inherit', shell: isWindows });
process.exitCode = built.status ?? 1;
