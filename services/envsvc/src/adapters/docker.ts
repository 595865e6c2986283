import fs from 'node:fs';
import path from 'node:path';
import { comesUp, describeError, firstBytes, isFile } from '#common';
import type { BootedService, HostAdapter } from '#contracts/environment-agents';
import type { VmRecord } from '#contracts/environments';
import { isValidAppId } from '#contracts/manifest';
import { extractVapp } from '../artifact-unpack.ts';
import { type AppFolder, appFolder, copyFolder } from './app-folder.ts';
import { FIRST_VERSION } from './config.ts';
import { docker, lastWords } from './engine.ts';
import { healthUrl } from './health.ts';
import { findFreePort } from './ports.ts';

interface ContainerSettings {
  /** The folder of this machine that holds the apps. */
  root: string;
  /** What every container is made of. */
  image: string;
  portBase: number;
  /** Holds `<appId>.env` for each app that needs settings of its own, such as the address and key of its data. */
  appEnv: string;
}

const PATIENCE = { limitMs: 76_000, timeoutMs: 800, pauseMs: 150 };

/** Runs each environment as a container, over the code that lies in its folder. */
export function containerDriver(settings: ContainerSettings): HostAdapter {
  const { root, image, portBase } = settings;
  /** Environments with new code that hasn't come up yet. */
  const trying = new Set<string>();
  const homeOf = (vm: VmRecord) => path.join(root, 'vms', vm.id);

  /** What a process left behind that ended in the middle of a change was never taken down anywhere. */
  async function folderOf(vm: VmRecord): Promise<AppFolder> {
    const folder = appFolder(homeOf(vm));
    if (!trying.has(vm.id)) await folder.bringBack();
    return folder;
  }

  async function renew(vm: VmRecord, place: (app: string) => Promise<unknown> | unknown): Promise<void> {
    const folder = await folderOf(vm);
    await folder.renew(() => {
      trying.add(vm.id);
      return place(folder.app);
    });
  }

  async function bootApp(vm: VmRecord, takenPorts: number[]): Promise<BootedService> {
    const folder = await folderOf(vm);
    try {
      folder.prepare(vm);
      const port = vm.port || (await findFreePort(portBase, 500, takenPorts));
      const containerId = await runApp(vm, port, folder.app, settings);
      folder.accept();
      return { port, containerId };
    } catch (error) {
      await folder.bringBack();
      throw error;
    } finally {
      trying.delete(vm.id);
    }
  }

  async function bootService(vm: VmRecord, takenPorts: number[] = []): Promise<BootedService> {
    await discard(vm);
    if (vm.appId) return bootApp(vm, takenPorts);
    await docker(['run', '-d', ...shareOf(vm), image, 'sh', '-c', 'sleep infinity']);
    return { port: vm.port ?? null, containerId: await idOf(vm) };
  }

  return {
    driver: 'docker',
    note: 'docker 驱动 v1：容器 + bind mount + 真健康检查；快照=commit+配置拷贝',
    async detect() {
      try {
        const version = await docker(['version', '--format', '{{.Server.Version}}'], 5000);
        return { available: true, version, root, image };
      } catch (error) {
        return { available: false, error: describeError(error).slice(0, 200) };
      }
    },
    bootService: (vm, _dataDir, takenPorts) => bootService(vm, takenPorts),
    async stopService(vm) {
      await docker(['stop', nameOf(vm)], 30_000).catch(() => {});
      return true;
    },
    async remove(vm) {
      await discard(vm);
      await fs.promises.rm(homeOf(vm), { recursive: true, force: true, maxRetries: 5 });
      return true;
    },
    async snapshot(vm) {
      const image = `davudov-snap-${vm.id}:${Date.now()}`;
      const tag = await docker(['commit', nameOf(vm), image], 90_000).then(
        () => image,
        () => null, // there is no container; its code can be put by all the same
      );
      const dir = path.join(root, 'snapshots', vm.id, String(Date.now()));
      const { app } = await folderOf(vm);
      await copyFolder(app, path.join(dir, 'app'));
      return { tag, dir };
    },
    async rollback(vm, snap, takenPorts) {
      const kept = snap?.dir && path.join(snap.dir, 'app');
      if (!kept || !fs.existsSync(kept)) return { ok: false, reason: 'snapshot_missing' };
      await renew(vm, (app) => copyFolder(kept, app));
      const booted = vm.appId ? await bootService(vm, takenPorts) : {};
      return { ok: true, image: snap.tag ?? null, ...booted };
    },
    async deploy(vm, body) {
      const { artifact } = body;
      if (artifact && isPackage(artifact)) await renew(vm, (app) => extractVapp(artifact, app));
      appFolder(homeOf(vm)).prepare(vm);
      return { ok: true, dir: homeOf(vm), version: body.version || vm.appVersion || FIRST_VERSION };
    },
  };
}

const nameOf = (vm: VmRecord) => `davudov-vm-${vm.id}`;
const idOf = async (vm: VmRecord) => (await docker(['inspect', '--format', '{{.Id}}', nameOf(vm)])).slice(0, 12);

async function discard(vm: VmRecord, timeoutMs = 20_000): Promise<void> {
  await docker(['rm', '-f', nameOf(vm)], timeoutMs).catch(() => {});
}

function shareOf(vm: VmRecord, labels: string[] = []): string[] {
  const marks = [`davudov.vm=${vm.id}`, ...labels].flatMap((label) => ['--label', label]);
  return ['--name', nameOf(vm), ...marks, '--memory', `${vm.memMB || 512}m`, '--cpus', String(vm.cpu || 1)];
}

/** Gives the container's id once the app is healthy. A container that isn't leaves its last words behind. */
async function runApp(vm: VmRecord, port: number, app: string, settings: ContainerSettings): Promise<string> {
  const variables = {
    PORT: 8080,
    HOST: '0.0.0.0',
    APP_ID: vm.appId,
    APP_VERSION: vm.appVersion || FIRST_VERSION,
    VM_ID: vm.id,
    STATE_DIR: '/app/state',
  };
  const own = isValidAppId(vm.appId) ? path.join(settings.appEnv, `${vm.appId}.env`) : '';
  await docker([
    'run',
    '-d',
    ...shareOf(vm, [`davudov.app=${vm.appId}`]),
    ...['-p', `127.0.0.1:${port}:8080`, '-v', `${app}:/app:ro`],
    ...Object.entries(variables).flatMap(([name, value]) => ['-e', `${name}=${value}`]),
    ...(own && fs.existsSync(own) ? ['--env-file', own] : []), // a file: arguments can be read by everybody
    ...[settings.image, 'node', '/app/index.mjs'],
  ]);
  if (await comesUp(healthUrl(port), { ...PATIENCE, hasEnded: () => hasEnded(vm) })) return idOf(vm);
  const words = await lastWords(nameOf(vm));
  await discard(vm, 15_000);
  throw new Error(`container_not_healthy: ${words}`);
}

async function hasEnded(vm: VmRecord): Promise<boolean> {
  return (await docker(['inspect', '--format', '{{.State.Running}}', nameOf(vm)]).catch(() => '')) === 'false';
}

/** By its name or its first bytes. */
function isPackage(file: string): boolean {
  return isFile(file) && (file.endsWith('.vapp') || firstBytes(file, 2).toString('latin1') === 'PK');
}
