import type { ApplyResult, UpdateCheckOptions, UpdateStatus } from '#contracts/updates';
import { askFeeds, SETTLED } from './updater/check.ts';
import { createContext, type UpdaterOptions } from './updater/context.ts';
import { createDownloads } from './updater/download.ts';
import { confirmHealth } from './updater/health.ts';
import { applyNow, installAtStart, isBusy, type StartupResult } from './updater/install.ts';
import { createSchedule } from './updater/schedule.ts';
import { healStaleState, reconcile, saveSettings } from './updater/startup.ts';

export { DEFAULT_HEALTH_TIMEOUT_MS, type UpdateCore, type UpdaterOptions } from './updater/context.ts';
export { checkDiskSpaceForInstall, DISK_MARGIN_BYTES, type DiskCheck, dirSize } from './updater/disk.ts';
export type { StartupReason, StartupResult } from './updater/install.ts';
export { isInstalling } from './updater/installing.ts';
export { appendUpdateLog, LOG_ROTATE_BYTES } from './updater/log.ts';
export { RETRY_DELAYS_MS } from './updater/schedule.ts';
export { readAppVersion } from './updater/version.ts';

/**
 * Keeps the installed client up to date. The program that it belongs to calls, in this order: `init`; `handleStartup`
 * before anything else of it begins, and ends when that has handed over; `markHealthyFromArgv` once its services
 * answer; `start`. Before all of this it asks `isInstalling`, and ends at once where an update is being installed and
 * it wasn't started with `--updated`.
 */
export interface Updater {
  init(): Promise<UpdateStatus>;
  handleStartup(): Promise<StartupResult>;
  /** True when this is a new version that has just told that it came up. */
  markHealthyFromArgv(argv: string[]): boolean;
  /** Begins to check by schedule. */
  start(): void;
  stop(): void;
  status(): Promise<UpdateStatus>;
  check(options?: UpdateCheckOptions): Promise<UpdateStatus>;
  download(): Promise<UpdateStatus>;
  /** Installs what waits and ends the client. */
  apply(): Promise<ApplyResult>;
  getState(): UpdateStatus;
  getUpdatesDir(): string;
  getTrustRootPath(): string;
  getPendingPath(): string;
  getRequestPath(): string;
  getLogPath(): string;
}

export function createUpdater(given: UpdaterOptions): Updater {
  const context = createContext(given);
  const { board, config, files, log, options } = context;
  const schedule = createSchedule(context, () => check({ manual: false }));
  const downloads = createDownloads(context, schedule);
  let asking: Promise<void> | null = null;
  let applying: Promise<ApplyResult> | null = null;

  async function status(): Promise<UpdateStatus> {
    if (healStaleState(context)) {
      downloads.drop();
      board.keep();
    }
    if (board.status.state === 'ready') board.set({ busy: await isBusy(context) });
    return board.snapshot();
  }

  function switchAutoCheck(autoCheck: boolean): void {
    board.set({ autoCheck });
    saveSettings(files.settings, autoCheck);
    log(`自动检查更新 -> ${autoCheck ? '开' : '关'}`);
    schedule.start();
    board.keep();
  }

  async function ask(manual: boolean, timeoutMs: number | undefined): Promise<void> {
    if (!(await askFeeds(context, schedule, { manual, timeoutMs }))) return;
    void downloads.start().catch((fault: Error) => log(`后台下载失败：${fault.message}`));
  }

  async function check(wanted: UpdateCheckOptions = {}): Promise<UpdateStatus> {
    const { manual = true, autoCheck, skip = false, timeoutMs } = wanted;
    if (typeof autoCheck === 'boolean' && autoCheck !== board.status.autoCheck) switchAutoCheck(autoCheck);
    if (skip) return status();
    if (config.enabled === false) {
      board.change('idle', { error: null, note: '更新检查已关闭（config/update.json enabled=false）' });
      return status();
    }
    if (SETTLED.includes(board.status.state)) return status();
    asking ??= ask(manual, timeoutMs).finally(() => {
      asking = null;
    });
    await asking;
    return status();
  }

  return {
    init: async () => reconcile(context),
    handleStartup: () => installAtStart(context),
    markHealthyFromArgv: (argv) => confirmHealth(context, argv),
    start: schedule.start,
    stop: schedule.stop,
    status,
    check,
    async download() {
      await downloads.start();
      return status();
    },
    apply() {
      applying ??= applyNow(context).finally(() => {
        applying = null;
      });
      return applying;
    },
    getState: board.snapshot,
    getUpdatesDir: () => files.folder,
    getTrustRootPath: () => options.trustRootPath,
    getPendingPath: () => files.pending,
    getRequestPath: () => files.request,
    getLogPath: () => files.log,
  };
}
