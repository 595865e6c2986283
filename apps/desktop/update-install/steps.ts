import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { isAlive, isRecord, readJson, renamePatiently, runChild } from '#common';
import type { FreeSpaceQuery } from '../updater/disk.ts';

/** Whatever an installation does to the machine, so that a test can stand in for each of it. */
export interface InstallSteps {
  /** -1 for an installer that did not start, or did not end. */
  spawnInstaller(installer: string, args: string[]): Promise<{ code: number; error?: string }>;
  launchApp(exe: string, args: string[], cwd: string): Promise<{ pid?: number }> | { pid?: number };
  /** What the new version wrote; null when it wrote nothing in time. */
  waitForHealth(marker: string, limitMs: number): Promise<{ version?: unknown } | null>;
  isAlive(pid: number): boolean;
  /** Ends a process with all that it started. */
  killTree(pid: number): Promise<void> | void;
  statfsImpl?: FreeSpaceQuery;
  now(): number;
  sleepImpl(ms: number): Promise<unknown>;
  renameImpl(from: string, to: string): Promise<void> | void;
  log(text: string): void;
  healthTimeoutMs: number;
}

/** The client can't start while its installer works, so one that hangs must end some time. */
const INSTALLER_LIMIT_MS = 10 * 60_000;
const HEALTH_POLL_MS = 500;

export function usualSteps(): Omit<InstallSteps, 'log' | 'healthTimeoutMs' | 'statfsImpl'> {
  return {
    async spawnInstaller(installer, args) {
      makeRunnable(installer);
      const { code, error, timedOut } = await runChild(installer, args, { timeoutMs: INSTALLER_LIMIT_MS });
      return code === null ? { code: -1, error: error || (timedOut ? 'timeout' : 'killed') } : { code };
    },
    async launchApp(exe, args, cwd) {
      const child = spawn(exe, args, { cwd, detached: true, stdio: 'ignore', windowsHide: true });
      await once(child, 'spawn'); // fails with the reason when it can't start
      child.unref();
      return { pid: child.pid };
    },
    async waitForHealth(marker, limitMs) {
      for (let waited = 0; ; waited += HEALTH_POLL_MS) {
        const found = readJson<{ version?: unknown } | null>(marker, null, isRecord); // half written: read again
        if (found || waited >= limitMs) return found;
        await wait(HEALTH_POLL_MS);
      }
    },
    isAlive: (pid) => pid > 0 && isAlive(pid),
    killTree,
    now: Date.now,
    sleepImpl: wait,
    renameImpl: renamePatiently,
  };
}

/** A download has no right to run where the system asks for one. */
function makeRunnable(file: string): void {
  try {
    fs.chmodSync(file, 0o700);
  } catch {} // then starting it tells why it can't
}

async function killTree(pid: number): Promise<void> {
  if (process.platform === 'win32') {
    await runChild('taskkill', ['/F', '/T', '/PID', String(pid)]);
    return;
  }
  try {
    process.kill(-pid, 'SIGKILL'); // it was started as the first of its group
  } catch {} // it has ended
}
