/*
 * Decides whether a downloaded update may be installed and hands it to the installer's process.
 * There are two ways in: `applyNow` while the client runs, and `installAtStart` before it has
 * begun. Both go from the pending record through the checks of package and disk to
 * `launchInstaller`. They treat a bad package differently: the first leaves the pending record,
 * the second deletes it. That record also carries the count of attempts at a start, so the count
 * outlives the process.
 */
import fs from 'node:fs';
import { describeError, isAlive, numberOf } from '#common';
import type { ApplyReason, ApplyResult, UpdateErrorKind, UpdateStatus } from '#contracts/updates';
import type { Context } from './context.ts';
import { checkDiskSpaceForInstall } from './disk.ts';
import { type PendingUpdate, readDocument, readPending, writeDocument } from './files.ts';
import { launchInstaller, launchUndo } from './hand-over.ts';
import { pruneDownloads } from './health.ts';
import { brokenRun, isAtWork } from './installing.ts';

const QUIT_DELAY_MS = 400;
/** After so many starts that tried in vain, a version is left alone. */
const MOST_FAILURES = 2;
const MB = 1024 ** 2;

export type StartupReason =
  | 'not_packaged'
  | 'another_instance'
  | 'bad_version'
  | 'already_current'
  | 'loop_guard'
  | 'no_trust_root'
  | 'size'
  | 'sha256'
  | 'signature'
  | 'disk';

/**
 * `handled: true` tells the caller to end this process. `handled: false` without a reason is the
 * ordinary start, where nothing waits.
 */
export type StartupResult = { handled: true } | { handled: false; reason?: StartupReason };

/** Installs what waits and ends the client for it, because the user said so. */
export async function applyNow(context: Context): Promise<ApplyResult> {
  const { board, core, files, log, options } = context;
  const refuse = (reason: ApplyReason, kind: UpdateErrorKind, message: string): ApplyResult => {
    board.change('failed', { manualOnly: true, error: { kind, message } });
    return { ok: false, reason, state: 'failed' };
  };
  if (!options.packaged) return { ok: false, reason: 'not_packaged', state: 'available' };
  if (board.status.state !== 'ready') return { ok: false, reason: 'not_ready', state: board.status.state };
  const pending = readPending(files.pending);
  if (!pending) {
    board.change('failed', { error: { kind: 'parse', message: '没有待安装的更新包，请重新检查' } });
    return { ok: false, reason: 'not_ready', state: 'failed' };
  }
  // The state stays `ready` and the record stays on disk, which is what lets the next start
  // install it.
  if (await isBusy(context)) {
    board.change('ready', { busy: true, note: '任务运行中，已安排下次启动安装' });
    log('任务运行中，不立即重启');
    return { ok: false, reason: 'busy', state: 'ready' };
  }
  const verified = await verifyPending(context, pending);
  if (!verified.ok) {
    const { reason } = verified;
    return refuse(reason, reason === 'no_trust_root' ? 'signature' : reason, core.describeUpdateError(reason));
  }
  const tooFull = await missingSpace(context, pending);
  if (tooFull) return refuse('disk', 'disk', tooFull);
  board.change('applying', { busy: false, error: null });
  try {
    // A launch that answers false is turned into an error, so that it ends in the same `failed`
    // state as one that throws.
    if (!(await launchInstaller(context, pending))) throw new Error('另一个安装仍在进行');
  } catch (fault) {
    noInstaller(context, fault);
    return { ok: false, reason: 'install', state: 'failed' };
  }
  setTimeout(options.quit, QUIT_DELAY_MS); // the page still gets its answer
  return { ok: true, state: 'applying' };
}

/** Hands over what waits to the installer's process, before the client has begun. It has to end when this did. */
export async function installAtStart(context: Context): Promise<StartupResult> {
  const { board, core, files, log, options } = context;
  if (!options.packaged) return { handled: false, reason: 'not_packaged' };
  const other = numberOf(readDocument(files.running)?.pid);
  if (other > 0 && other !== process.pid && isAlive(other)) {
    log(`检测到运行中的实例（pid=${other}），本次不安装更新`);
    return { handled: false, reason: 'another_instance' };
  }
  // This comes before the pending update is read: a half changed installation has to be undone
  // before another is put on top.
  const broken = brokenRun(files);
  if (broken) {
    await launchUndo(context, broken);
    return { handled: true };
  }
  const pending = readPending(files.pending);
  if (!pending) return { handled: false };
  // With 1.4.0 running, a waiting 1.5.0 gives an order above 0 and goes on, while 1.4.0 gives 0
  // and is dropped as `already_current`. Null means that the two can't be compared.
  const order = core.compareVersions(pending.targetVersion, board.status.current);
  if (order === null || order <= 0) {
    dropPending(context);
    pruneDownloads(files.downloads, pending.targetVersion);
    return { handled: false, reason: order === null ? 'bad_version' : 'already_current' };
  }
  if (isAtWork(files)) return { handled: true }; // of two starts at the same moment, the other one handed over
  const reason = await refusalAtStart(context, pending);
  if (reason) return { handled: false, reason };
  await tryAtStart(context, pending);
  return { handled: true };
}

/** What speaks against installing it now. Only a full disk leaves it waiting. */
async function refusalAtStart(context: Context, pending: PendingUpdate): Promise<StartupReason | null> {
  const { board, core, log, options } = context;
  const { targetVersion, failures = 0 } = pending;
  // Deletes the record, so that the next start doesn't meet the same package again. `more` is
  // spread last and can override the fields before it.
  const discard = (reason: StartupReason, kind: UpdateErrorKind, message: string, more: Partial<UpdateStatus> = {}) => {
    dropPending(context);
    board.change('failed', { error: { kind, message }, manualOnly: true, ...more });
    return reason;
  };
  // The count is raised before each launch: the first start writes 1, the second 2, and the third
  // finds 2 here and gives up.
  if (failures >= MOST_FAILURES) {
    log(`连续失败保护：停止安装 ${targetVersion}`);
    const message = `v${targetVersion} 连续 ${failures} 次安装未成功，已停止自动尝试`;
    return discard('loop_guard', 'health', message, { blockedVersion: targetVersion });
  }
  if (!fs.existsSync(options.trustRootPath)) {
    return discard('no_trust_root', 'signature', '缺少签名信任根，已禁用静默安装');
  }
  const verified = await verifyPending(context, pending);
  if (!verified.ok) return discard(verified.reason, verified.reason, core.describeUpdateError(verified.reason));
  const tooFull = await missingSpace(context, pending);
  if (!tooFull) return null;
  // This returns before `tryAtStart` raises the count, so a start with a full disk doesn't use up
  // an attempt.
  board.change('failed', { error: { kind: 'disk', message: tooFull } });
  return 'disk';
}

/**
 * The raised count goes to the file only; `launchInstaller` gets the record as it was read. A
 * failed launch is shown on the board and also thrown on, so `installAtStart` rejects then.
 */
async function tryAtStart(context: Context, pending: PendingUpdate): Promise<void> {
  const { files, log } = context;
  const failures = (pending.failures ?? 0) + 1;
  writeDocument(files.pending, { ...pending, failures }); // first: an attempt that brings down the machine counts too
  context.board.change('applying');
  try {
    await launchInstaller(context, pending);
  } catch (fault) {
    noInstaller(context, fault);
    throw fault; // the client starts all the same
  }
  log(`启动时安装 ${pending.targetVersion}（第 ${failures} 次尝试）`);
}

function noInstaller({ board }: Context, fault: unknown): void {
  board.change('failed', { error: { kind: 'install', message: `无法启动安装程序：${describeError(fault)}` } });
}

export async function isBusy({ options }: Context): Promise<boolean> {
  try {
    return Boolean(await options.isBusy());
  } catch {
    return false;
  }
}

/**
 * Size, hash and signature come from the pending record, the key from the trust root file, which
 * is loaded anew for each check.
 */
function verifyPending({ core, options }: Context, { file, size, sha256, signatureB64 }: PendingUpdate) {
  const publicKey = core.loadTrustRoot(options.trustRootPath);
  return core.verifyArtifact({ file, size, sha256, signatureB64, publicKey });
}

/** Why an installation has no room; empty when it has. */
async function missingSpace({ files, options, log }: Context, pending: PendingUpdate): Promise<string> {
  const { installDir, statfsImpl } = options;
  const disk = await checkDiskSpaceForInstall({
    updatesDir: files.folder,
    installDir,
    installerSize: pending.size,
    statfsImpl,
  });
  if (disk.ok) return '';
  log(`拒绝安装：磁盘不足 need=${disk.need} free=${disk.free}`);
  // Need is rounded up and free space down, so that the message can't contradict itself: 300.2 MB
  // needed and 299.9 MB free read as 301 and 299, not as 300 twice.
  const sizes = `需要约 ${Math.ceil(disk.need / MB)} MB，可用 ${Math.floor(disk.free / MB)} MB`;
  return disk.detail ?? `磁盘空间不足：${sizes}`;
}

function dropPending({ files }: Context): void {
  fs.rmSync(files.pending, { force: true });
}
