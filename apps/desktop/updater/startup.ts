import fs from 'node:fs';
import { textOf } from '#common';
import type { UpdateStatus } from '#contracts/updates';
import type { InstallResult } from '../update-install/request.ts';
import { restoredStatus } from './board.ts';
import type { Context } from './context.ts';
import { readDocument, readPending, writeDocument } from './files.ts';
import { brokenRun, forgetRun, isAtWork } from './installing.ts';

/** Brings together what earlier runs, and the installer's process, have left. */
export function reconcile(context: Context): UpdateStatus {
  const { board, files } = context;
  for (const folder of [files.folder, files.downloads, files.health]) fs.mkdirSync(folder, { recursive: true });
  loadSettings(context);
  board.set(restoredStatus(files.status, board.status));
  takeResult(context);
  if (!isAtWork(files)) removeQuietly(files.installer);
  if (!brokenRun(files)) checkPending(context); // else an installation is undone first, and what waits tried again
  healStaleState(context);
  if (board.status.state === 'downloading') board.set({ state: 'available', percent: 0, received: 0 });
  board.keep();
  return board.snapshot();
}

/** `settings.json` holds what the user chose. Checks were once off for everybody: they are switched on one time. */
function loadSettings({ board, config, files, log, options }: Context): void {
  const found = readDocument(files.settings);
  const before = typeof found?.autoCheck === 'boolean' ? found.autoCheck : config.autoCheck;
  const migrated = found?.migratedAutoDownload === true;
  board.set({ autoCheck: before || !migrated, trustRoot: fs.existsSync(options.trustRootPath) });
  if (migrated) return;
  saveSettings(files.settings, true);
  log(
    before
      ? '自动更新一次性迁移标记已写入（0.8.65，autoCheck 保持开）'
      : '自动更新一次性迁移：autoCheck false → true（0.8.65；之后手动关闭仍会尊重）',
  );
}

export function saveSettings(file: string, autoCheck: boolean): void {
  try {
    writeDocument(file, { autoCheck, migratedAutoDownload: true });
  } catch {} // the choice still holds for this run
}

/** How the last installation went. */
function takeResult({ board, files, log }: Context): void {
  const found = readDocument(files.result);
  if (!found) return;
  const { status, reason = 'unknown', targetVersion, manualSteps = [] } = found as Partial<InstallResult>;
  removeQuietly(files.result);
  forgetRun(files);
  if (status === 'installed') log(`上次安装成功：v${targetVersion}`);
  if (status !== 'rolled_back' && status !== 'rollback_failed') return;
  removeQuietly(files.pending); // it would only fail again
  const outcome =
    status === 'rolled_back' ? `已回滚到 v${board.status.current}` : `未能自动回滚；处理步骤见 ${files.log}`;
  const message = `新版本 v${targetVersion ?? '?'} 启动失败，${outcome}`;
  board.set({ state: 'failed', blockedVersion: textOf(targetVersion), error: { kind: 'health', message } });
  log(status === 'rolled_back' ? `已回滚：${message}（原因 ${reason}）` : `回滚失败：${message}（原因 ${reason}）`);
  for (const step of manualSteps) log(step);
}

/** Whether the installer that should wait does, and is still worth installing. */
function checkPending({ board, core, files }: Context): void {
  const pending = readPending(files.pending);
  const { state, current, latest } = board.status;
  if (!pending) {
    if (state === 'ready') board.set({ state: 'available', percent: 0, note: '待安装标记已丢失，已重新等待下载' });
    return;
  }
  const { targetVersion, file, size, downloadedAt } = pending;
  if (fs.statSync(file, { throwIfNoEntry: false })?.size !== size) {
    removeQuietly(files.pending);
    board.set({ state: 'available', percent: 0, note: '上次下载的安装包不完整，已重新等待下载' });
  } else if ((core.compareVersions(targetVersion, current) ?? 0) > 0) {
    board.set({ state: 'ready', latest: latest ?? { version: targetVersion }, downloadedAt });
  } else {
    removeQuietly(files.pending);
    board.set({ state: state === 'ready' ? 'up_to_date' : state, note: '待安装版本已不高于当前版本，已清理' });
  }
}

/** A download of a version that isn't newer belongs to the past. True when there was one. */
export function healStaleState({ board, core, log }: Context): boolean {
  const { state, current, latest } = board.status;
  const order = state === 'downloading' && latest ? core.compareVersions(latest.version, current) : null;
  if (order === null || order > 0 || !latest) return false;
  const next = order < 0 ? 'ahead' : 'idle';
  const how = order < 0 ? '低于当前版本' : '已是当前版本';
  const note = `发布台版本 v${latest.version} ${how}，已停止「后台下载」陈旧状态`;
  board.set({ state: next, percent: 0, received: 0, total: 0, note });
  log(`修正陈旧更新状态：downloading(${latest.version}) → ${next}`);
  return true;
}

function removeQuietly(place: string): void {
  try {
    fs.rmSync(place, { recursive: true, force: true });
  } catch {} // still open somewhere; the next start tries again
}
