import { describeError } from '#common';
import { updateFiles, writeDocument } from '../updater/files.ts';
import { forgetRun, noteRun, readRun } from '../updater/installing.ts';
import { appendUpdateLog } from '../updater/log.ts';
import type { InstallFailure, InstallRequest, InstallResult } from './request.ts';
import { type InstallSteps, usualSteps } from './steps.ts';

const CLIENT_LIMIT_MS = 30_000;
const CLIENT_POLL_MS = 250;

/** What the updater asks, and where the question stands. */
export type GivenRequest = InstallRequest & { requestFile?: string };

export type InstallOutcome =
  | { ok: true; result: InstallResult }
  /** Refused: the installation is as it was. */
  | { ok: false; reason: InstallFailure | 'bad_request'; [extra: string]: unknown }
  | { ok: false; rolledBack: boolean; reason: InstallFailure; result: InstallResult };

/** One installation under way. */
export interface Run {
  request: InstallRequest & Required<Pick<InstallRequest, 'exeName' | 'rollbackDir' | 'resultFile' | 'pendingFile'>>;
  requestFile: string;
  steps: InstallSteps;
}

export function prepare(given: GivenRequest, deps: Partial<InstallSteps>): Run {
  const files = updateFiles(given.updatesDir);
  const log = (text: string) => appendUpdateLog(given.logFile || files.log, text);
  const healthTimeoutMs = given.healthTimeoutMs || 60_000;
  return {
    request: {
      ...given,
      exeName: given.exeName || 'DavudovTarnello.exe',
      rollbackDir: given.rollbackDir || files.rollback,
      resultFile: given.resultFile || files.result,
      pendingFile: given.pendingFile || files.pending,
    },
    requestFile: given.requestFile || files.request,
    steps: { ...usualSteps(), log, healthTimeoutMs, ...deps },
  };
}

/**
 * To be called with each step: starts of the client leave the installation alone while it goes on, and undo what it left
 * half done.
 */
export function noteProgress({ request }: Run, snapshot?: string): void {
  const files = updateFiles(request.updatesDir);
  try {
    noteRun(files, { ...readRun(files), pid: process.pid, at: Date.now(), ...(snapshot && { snapshot }) });
  } catch {} // the installation goes on without that help
}

export async function waitForClient({ request, steps }: Run): Promise<void> {
  const { waitPid } = request;
  if (!waitPid) return;
  for (let waited = 0; waited < CLIENT_LIMIT_MS && steps.isAlive(waitPid); waited += CLIENT_POLL_MS) {
    await steps.sleepImpl(CLIENT_POLL_MS);
  }
  steps.log(`主进程已退出或等待超时（pid=${waitPid}）`);
}

/** Before anything was changed. What waits stays, and the next start tries again. */
export function refuse(run: Run, reason: InstallFailure, extra: Record<string, unknown> = {}): InstallOutcome {
  conclude(run, { status: 'failed', reason, targetVersion: run.request.targetVersion, ...extra });
  run.steps.log(`安装失败：${reason}`);
  return { ok: false, reason, ...extra };
}

/** Leaves the result for the next start. From here on nobody has to wait for this process. */
export function conclude({ request, steps }: Run, facts: Omit<InstallResult, 'at'>): InstallResult {
  const result = { ...facts, at: steps.now() } as InstallResult;
  try {
    writeDocument(request.resultFile, result);
    forgetRun(updateFiles(request.updatesDir));
  } catch (error) {
    steps.log(`写安装结果失败：${describeError(error)}`);
  }
  return result;
}
