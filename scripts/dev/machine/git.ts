import { spawnSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { installRoot } from '#common';
import { print } from '../print.ts';
import { fromRoot } from '../slot/slots.ts';

/** What git answers about the working copy; empty when it refuses. */
export function git(...args: string[]): string {
  const { status, stdout } = spawnSync('git', args, { cwd: installRoot(), encoding: 'utf8', windowsHide: true });
  return status === 0 ? stdout.trimEnd() : '';
}

const LOCAL_FOLDERS = ['dsh/', 'runtime/', 'dsh-home/'];

/** Keeps git from offering what `prepare` brings. Only git knows where a linked worktree has its list. */
export function ensureGitExclude(): void {
  const file = path.resolve(installRoot(), git('rev-parse', '--git-path', 'info/exclude') || '.git/info/exclude');
  fs.mkdirSync(path.dirname(file), { recursive: true });
  const text = fs.existsSync(file) ? fs.readFileSync(file, 'utf8') : '';
  const lines = text.split(/\r?\n/);
  const missing = LOCAL_FOLDERS.filter((line) => !lines.includes(line));
  if (missing.length === 0) return;
  const gap = text && !text.endsWith('\n') ? '\n' : '';
  const added = ['# 本机开发运行时（scripts/dev prepare 生成，不入库）', ...missing];
  fs.appendFileSync(file, `${gap}${added.join('\n')}\n`);
  print(`[dev prepare] 已写入 ${fromRoot(file)}：${missing.join(' ')}`);
}
