import { type ChildProcess, spawn } from 'node:child_process';
import path from 'node:path';
import { comesUp, installRoot, withoutSecrets } from '#common';
import type { HostAdapter } from '#contracts/environment-agents';
import type { VmRecord } from '#contracts/environments';
import { EXAMPLE, FIRST_VERSION, writeConfig } from './config.ts';
import { healthUrl } from './health.ts';
import { findFreePort, waitUntilFree } from './ports.ts';

const PATIENCE = { limitMs: 43_000, timeoutMs: 600, pauseMs: 120 };
const KILL_AFTER_MS = 3000;

/**
 * Shows an environment's whole life without containers. It runs the example back end under the app's name, never the
 * code of a package, which nobody may have reviewed yet.
 */
export function simulatedDriver({ portBase }: { portBase: number }): HostAdapter {
  const running = new Map<string, ChildProcess>();
  const ending = new Map<string, Promise<void>>();

  async function stopService({ id }: VmRecord): Promise<boolean> {
    const child = running.get(id);
    if (!child) return false;
    running.delete(id);
    const ended = end(child).then(() => void ending.delete(id));
    ending.set(id, ended);
    return true;
  }

  return {
    driver: 'mock',
    note: 'mock 驱动：用本地子进程模拟虚机（无 docker 也能跑通部署/快照/回滚）',
    stopService,
    async bootService(vm, dataDir, takenPorts = []) {
      await stopService(vm);
      await ending.get(vm.id); // it still holds the port
      const stateDir = path.join(dataDir, 'vms', vm.id);
      writeConfig(stateDir, vm);
      if (!vm.appId) return { port: vm.port ?? null, pid: null };
      const port = vm.port || (await findFreePort(portBase + Math.floor(Math.random() * 200), 400, takenPorts));
      await waitUntilFree(port); // else whoever listens there would pass for this one
      const child = start(vm, port, stateDir);
      running.set(vm.id, child);
      if (!(await comesUp(healthUrl(port), { ...PATIENCE, hasEnded: () => hasEnded(child) }))) {
        throw new Error('service_not_healthy');
      }
      return { port, pid: child.pid ?? null };
    },
  };
}

/** The child ends with this process, also when that is killed: it notices that the channel between them has closed. */
function start(vm: VmRecord, port: number, stateDir: string): ChildProcess {
  const { HOST: _, ...inherited } = withoutSecrets();
  const child = spawn(process.execPath, [EXAMPLE], {
    cwd: installRoot(),
    env: {
      ...inherited,
      PORT: String(port),
      APP_ID: vm.appId ?? '',
      APP_VERSION: vm.appVersion || FIRST_VERSION,
      VM_ID: vm.id,
      STATE_DIR: stateDir,
    },
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    windowsHide: true,
  });
  child.on('error', (error) => console.error(`[vm:${vm.id}] ${error.message}`));
  child.stderr?.on('data', (chunk) => process.stderr.write(`[vm:${vm.id}] ${chunk}`));
  return child;
}

function hasEnded(child: ChildProcess): boolean {
  return !child.pid || child.exitCode !== null || child.signalCode !== null;
}

function end(child: ChildProcess): Promise<void> {
  if (hasEnded(child)) return Promise.resolve();
  return new Promise((resolve) => {
    const last = setTimeout(() => child.kill('SIGKILL'), KILL_AFTER_MS);
    child.once('exit', () => {
      clearTimeout(last);
      resolve();
    });
    child.kill('SIGTERM');
  });
}
