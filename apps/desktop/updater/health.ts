import fs from 'node:fs';
import path from 'node:path';
import { describeError, replaceFile } from '#common';
import type { Context } from './context.ts';
import { readPending } from './files.ts';

/** Tells the installer's process that this new version came up, by the token on its command line. */
export function confirmHealth({ board, core, files, log, options }: Context, argv: string[]): boolean {
  const at = argv.indexOf('--health-token');
  const token = at < 0 ? '' : (argv[at + 1] ?? '');
  if (!/^[\da-f]{32}$/i.test(token)) return false;
  const { current } = board.status;
  try {
    replaceFile(path.join(files.health, `${token}.ok`), JSON.stringify({ version: current, at: options.now() }));
  } catch (fault) {
    log(`写健康检查标记失败：${describeError(fault)}`);
    return false;
  }
  const pending = readPending(files.pending);
  if (pending && core.compareVersions(pending.targetVersion, current) === 0) {
    fs.rmSync(files.pending, { force: true });
    pruneDownloads(files.downloads, current);
  }
  log(`健康检查标记已写（v${current}）`);
  return true;
}

/** Deletes the installers of other versions than the one to keep. What is half fetched stays. */
export function pruneDownloads(folder: string, keep = ''): void {
  for (const name of fs.existsSync(folder) ? fs.readdirSync(folder) : []) {
    if (name.endsWith('.exe') && !(keep && name.includes(keep))) fs.rmSync(path.join(folder, name), { force: true });
  }
}
