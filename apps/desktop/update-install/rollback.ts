/*
 * Brings the earlier version back after an installation that failed or broke off. Both ways in go
 * through `bringBack`, which catches a restore error and turns it into facts for the result: null
 * means restored, anything else tells a person where the folders lie. `rollback` then starts the
 * earlier client, while `undo` starts nothing.
 */
import fs from 'node:fs';
import path from 'node:path';
import { describeError } from '#common';
import type { InstallFailure, InstallResult } from './request.ts';
import { RestoreFailure, restoreSnapshot, tidyBrokenRestore } from './restore.ts';
import { conclude, type InstallOutcome, noteProgress, type Run, refuse, waitForClient } from './run.ts';
import { removeQuietly } from './snapshot.ts';

/** What went wrong once the installation was touched. */
export interface Fault {
  reason: InstallFailure;
  [extra: string]: unknown;
}

export async function rollback(run: Run, snapshot: string, fault: Fault): Promise<InstallOutcome> {
  const { request, steps } = run;
  const { reason } = fault;
  const failure = await bringBack(run, snapshot);
  // The order of the spreads matters: `status` and the versions win over whatever `fault` carries,
  // and the `manualSteps` of a failure replace the empty list.
  const result = conclude(run, {
    ...fault,
    status: failure ? 'rollback_failed' : 'rolled_back',
    targetVersion: request.targetVersion,
    previousVersion: request.previousVersion,
    manualSteps: [],
    ...failure,
  });
  removeQuietly(request.pendingFile);
  // Comes after `conclude`, so that the result is written before the client starts and looks for
  // it. After a failed restore nothing is started.
  if (!failure) await startEarlier(run);
  steps.log(`${failure ? '回滚未完成' : '已回滚到原版本'}：${reason}（结果 ${request.resultFile}）`);
  return { ok: false, rolledBack: !failure, reason, result };
}

/** An installation that broke off says nothing of the version: once undone, it may be tried again. */
export async function undo(run: Run, snapshot: string): Promise<InstallOutcome> {
  await waitForClient(run);
  // A restore that was cut short may have left user data in a keep folder beside the app.
  // `restoreSnapshot` takes only what lies in the app folder, so the data has to be back there
  // first.
  await tidyBrokenRestore(run.request.installDir);
  const failure = await bringBack(run, snapshot);
  if (!failure) return refuse(run, 'interrupted');
  const { targetVersion, previousVersion } = run.request;
  const result = conclude(run, {
    status: 'rollback_failed',
    reason: 'interrupted',
    targetVersion,
    previousVersion,
    ...failure,
  });
  return { ok: false, rolledBack: false, reason: 'interrupted', result };
}

/** Restores the earlier version; gives what a person needs to know when that fails. */
async function bringBack(
  run: Run,
  snapshot: string,
): Promise<Pick<InstallResult, 'manualSteps' | 'keepRoot' | 'aside'> | null> {
  const { request, steps } = run;
  noteProgress(run);
  try {
    await restoreSnapshot(request.installDir, snapshot, steps);
    return null;
  } catch (error) {
    steps.log(`恢复快照失败：${describeError(error)}`);
    // An error from before the first move, such as a keep folder that can't be made, names no
    // places; both are null then.
    const { keepRoot, aside } = error instanceof RestoreFailure ? error : { keepRoot: null, aside: null };
    return { manualSteps: manualSteps(request.installDir, snapshot, keepRoot, aside), keepRoot, aside };
  }
}

/** For a person in front of the machine; the client runs on Windows. */
function manualSteps(install: string, snapshot: string, keepRoot: string | null, aside: string | null): string[] {
  const copy = path.join(snapshot, 'app');
  return [
    `1) 关闭Tarnello；用管理员 PowerShell 打开 ${install}\\resources。`,
    `2) 旧版本代码：${aside ?? copy}（不要删除快照目录）。`,
    `3) 用户数据（var/dsh-home）仍在 ${install}\\resources\\app 下，或保留目录 ${keepRoot ?? '（无）'}。`,
    '4) 需要时把 app 换成旧版本目录，并把 var/dsh-home 移回 app 下。',
    `5) 重新启动 ${install}\\DavudovTarnello.exe；原始快照：${copy}`,
  ];
}

/** Starts the client that ended for an installation. */
export async function startEarlier({ request, steps }: Run): Promise<void> {
  const exe = path.join(request.installDir, request.exeName);
  if (!fs.existsSync(exe)) return;
  // After a rollback the outcome is already recorded, so a start that fails is only logged.
  try {
    await steps.launchApp(exe, ['--updated'], request.installDir);
  } catch (error) {
    steps.log(`回滚后启动旧版本失败：${describeError(error)}`);
  }
}
