import path from 'node:path';
import type { RejectedFeed, UpdateStatus } from '#contracts/updates';
import type { UpdateConfig } from '#runtime/update-core';
import type { InstallRequest } from '../update-install/request.ts';
import { type Board, createBoard } from './board.ts';
import type { FreeSpaceQuery } from './disk.ts';
import { type UpdateFiles, updateFiles } from './files.ts';
import { appendUpdateLog } from './log.ts';
import { readAppVersion } from './version.ts';

export type UpdateCore = typeof import('#runtime/update-core');

/** What the updater gets from the program that it belongs to. */
export interface UpdaterOptions {
  core: UpdateCore;
  /** The running version. */
  appVersion?: string;
  /** An installed client. A development run checks and reports, nothing more. */
  packaged?: boolean;
  /** The folder of the client's executable. */
  installDir: string;
  /** The user's folder; the updater works in its `updates/`. */
  userDataDir: string;
  /** The folder of the program: `resources/app` of an installed client. */
  rootDir: string;
  config?: Partial<UpdateConfig>;
  /** Feeds that the settings name and that may not be asked. */
  rejected?: RejectedFeed[];
  platform?: string;
  /** An HTTP client that knows the system's proxy and certificates. */
  fetchImpl?: typeof fetch;
  /** Starts the installer's process in place of the updater; gives that process where it can. */
  spawnInstall?(request: InstallRequest, requestFile: string): unknown;
  /** Whether a chat turn runs. */
  isBusy?(): boolean | Promise<boolean>;
  /** Ends the client. */
  quit?(): void;
  logger?(text: string): void;
  emit?(status: UpdateStatus): void;
  now?(): number;
  healthTimeoutMs?: number;
  statfsImpl?: FreeSpaceQuery;
  exeName?: string;
  /** What runs scripts. */
  runtimeExe?: string;
  firstCheckDelayMs?: number;
  checkIntervalHours?: number;
  /** The release signer's public key. */
  trustRootPath?: string;
}

export const DEFAULT_HEALTH_TIMEOUT_MS = 60_000;

const DEFAULTS = {
  packaged: false,
  platform: 'win-x64',
  fetchImpl: ((...request) => fetch(...request)) as typeof fetch,
  isBusy: () => false as boolean | Promise<boolean>,
  quit: () => {},
  emit: () => {},
  now: Date.now,
  healthTimeoutMs: DEFAULT_HEALTH_TIMEOUT_MS,
  exeName: 'DavudovTarnello.exe',
  runtimeExe: process.execPath,
  firstCheckDelayMs: 30_000,
};

/** What the parts of the updater share. */
export interface Context {
  options: UpdaterOptions & Required<Pick<UpdaterOptions, keyof typeof DEFAULTS>> & { trustRootPath: string };
  config: UpdateConfig;
  core: UpdateCore;
  files: UpdateFiles;
  board: Board;
  /**
   * The environment as the client was started with. It adds the keys of its service profile later on; a new version
   * that inherited those would take them for the operator's, for good.
   */
  env: NodeJS.ProcessEnv;
  log(text: string): void;
}

export function createContext(given: UpdaterOptions): Context {
  const { core, installDir, userDataDir, rootDir } = given;
  if (!core) throw new Error('createUpdater 需要 update-core 模块');
  if (!installDir || !userDataDir || !rootDir) {
    throw new Error('createUpdater 需要 installDir / userDataDir / rootDir');
  }
  const named = Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined));
  const trustRootPath = path.join(rootDir, 'config', 'update-trust.pem');
  const options: Context['options'] = { ...DEFAULTS, trustRootPath, ...(named as UpdaterOptions) };
  const config: UpdateConfig = { ...core.DEFAULT_UPDATE_CONFIG, ...options.config };
  const files = updateFiles(path.join(userDataDir, 'updates'));
  const log = (text: string) => {
    appendUpdateLog(files.log, text);
    options.logger?.(text);
  };
  const current = options.appVersion || readAppVersion(rootDir);
  const board = createBoard(firstStatus(current, options.packaged, config), files, { emit: options.emit, log });
  return { options, config, core, files, board, env: { ...process.env }, log };
}

function firstStatus(current: string, packaged: boolean, config: UpdateConfig): UpdateStatus {
  return {
    state: 'idle',
    current,
    latest: null,
    forced: false,
    manualOnly: false,
    error: null,
    percent: 0,
    received: 0,
    total: 0,
    busy: false,
    autoCheck: config.autoCheck,
    trustRoot: false,
    packaged,
    checkedAt: 0,
    downloadedAt: 0,
    blockedVersion: '',
    note: '',
    installOn: config.installOn || 'next-launch',
  };
}
