import fs from 'node:fs';
import path from 'node:path';
import { comesUp, describeError } from '#common';
import type { BootedService, HostAdapter } from '#contracts/environment-agents';
import { MADE_FOR_REVIEW, type VmRecord } from '#contracts/environments';
import { isValidAppId } from '#contracts/manifest';
import { extractVapp, isPackage } from '../artifact-unpack.ts';
import { appFolder, copyFolder } from './app-folder.ts';
import { FIRST_VERSION } from './config.ts';
import { docker, isEngineAway, lastWords } from './engine.ts';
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

/** `run` fetches the image when it isn't there, and what is broken off begins anew the next time. */
const RUN_MS = 9 * 60_000;
const PATIENCE = { limitMs: 76_000, timeoutMs: 800, pauseMs: 150 };

/** Runs each environment as a container, over the code that lies in its folder. */
export function containerDriver(settings: ContainerSettings): HostAdapter {
  const { root, image, portBase } = settings;
  const homeOf = (vm: VmRecord) => path.join(root, 'vms', vm.id);
  const folderOf = (vm: VmRecord) => appFolder(homeOf(vm), vm);

  /** Runs what lies in the environment's folder. */
  async function run(vm: VmRecord, takenPorts: number[] = []): Promise<BootedService> {
    await makeRoom(vm);
    const folder = folderOf(vm);
    folder.prepare();
    const port = vm.port || (await findFreePort(portBase, 500, takenPorts));
    return { port, containerId: await runApp(vm, port, folder.app, settings) };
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
    async bootService(vm, _dataDir, takenPorts) {
      if (vm.appId) {
        await folderOf(vm).restore();
        return run(vm, takenPorts);
      }
      await makeRoom(vm);
      await docker(['run', '-d', ...shareOf(vm), image, 'sh', '-c', 'sleep infinity'], RUN_MS);
      return { port: vm.port ?? null, containerId: await idOf(vm) };
    },
    async stopService(vm) {
      await docker(['stop', nameOf(vm)], 30_000).catch((error) => {
        if (!/no such container/i.test(error.message)) throw error; // it may run on, or come back with the engine
      });
      await returnWithEngine(vm, false); // not before: a service that ends has time for little more than the first call
      return true;
    },
    async remove(vm) {
      await discard(vm);
      await fs.promises.rm(homeOf(vm), { recursive: true, force: true, maxRetries: 5 });
      return true;
    },
    async snapshot(vm) {
      const image = `davudov-snap-${vm.id}:${Date.now()}`;
      const tag = await docker(['commit', '--pause=false', nameOf(vm), image], 90_000).then(
        () => image,
        () => null, // there is no container; its code can be put by all the same
      );
      const dir = path.join(root, 'snapshots', vm.id, String(Date.now()));
      await copyFolder(folderOf(vm).own(), path.join(dir, 'app'));
      return { tag, dir };
    },
    async rollback(vm, snap, takenPorts) {
      const kept = snap?.dir && path.join(snap.dir, 'app');
      if (!kept || !fs.existsSync(kept)) return { ok: false, reason: 'snapshot_missing' };
      await folderOf(vm).renew((app) => copyFolder(kept, app));
      const booted = vm.appId ? await run(vm, takenPorts) : {};
      return { ok: true, image: snap.tag ?? null, ...booted };
    },
    async deploy(vm, body) {
      const { artifact } = body;
      if (artifact && isPackage(artifact)) await folderOf(vm).renew((app) => extractVapp(artifact, app));
      return { ok: true, dir: homeOf(vm), version: body.version || vm.appVersion || FIRST_VERSION };
    },
  };
}

const nameOf = (vm: VmRecord) => `davudov-vm-${vm.id}`;
const idOf = async (vm: VmRecord) => (await docker(['inspect', '--format', '{{.Id}}', nameOf(vm)])).slice(0, 12);

/** For a new container. An engine that comes back only after this was asked brings the old one along. */
async function makeRoom(vm: VmRecord): Promise<void> {
  await docker(['rm', '-f', nameOf(vm)], 20_000).catch((error) => {
    if (isEngineAway(error)) throw error;
  });
}

async function discard(vm: VmRecord, timeoutMs = 20_000): Promise<void> {
  await docker(['rm', '-f', nameOf(vm)], timeoutMs).catch(() => {});
}

function shareOf(vm: VmRecord, labels: string[] = []): string[] {
  const marks = [`davudov.vm=${vm.id}`, ...labels].flatMap((label) => ['--label', label]);
  // Without `--init` an app that handles no signals can't be told to end, and is killed ten seconds later.
  return ['--init', '--name', nameOf(vm), ...marks, '--memory', `${vm.memMB || 512}m`, '--cpus', String(vm.cpu || 1)];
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
    TZ: 'Asia/Shanghai', // business time; an image knows none
  };
  const own = ownSettings(vm, settings.appEnv);
  const command = [
    'run',
    '-d',
    ...shareOf(vm, [`davudov.app=${vm.appId}`]),
    ...['-p', `127.0.0.1:${port}:8080`, '-v', `${app}:/app:ro`],
    ...Object.entries(variables).flatMap(([name, value]) => ['-e', `${name}=${value}`]),
    ...(own ? ['--env-file', own] : []), // a file: arguments can be read by everybody
    ...[settings.image, 'node', '/app/index.mjs'],
  ];
  await docker(command, RUN_MS);
  if (await comesUp(healthUrl(port), { ...PATIENCE, hasEnded: () => hasEnded(vm) })) {
    await returnWithEngine(vm, true); // one that never came up would go round in circles
    return idOf(vm);
  }
  const words = await lastWords(nameOf(vm));
  await discard(vm, 15_000);
  throw new Error(`container_not_healthy: ${words}`);
}

/**
 * Whether the engine starts it again, after an end of either. Not `unless-stopped`: an engine that returns after a crash
 * stops what outlived it, and takes that for somebody's wish.
 */
async function returnWithEngine(vm: VmRecord, returns: boolean): Promise<void> {
  await docker(['update', '--restart', returns ? 'always' : 'no', nameOf(vm)]).catch(() => {});
}

/** The file of what the app alone is told. Code that nobody has reviewed yet doesn't learn the key of the app's data. */
function ownSettings({ appId, createdBy }: VmRecord, folder: string): string | null {
  if (!isValidAppId(appId) || createdBy === MADE_FOR_REVIEW) return null;
  const file = path.join(folder, `${appId}.env`);
  return fs.existsSync(file) ? file : null;
}

async function hasEnded(vm: VmRecord): Promise<boolean> {
  return docker(['inspect', '--format', '{{.State.Running}}', nameOf(vm)]).then(
    (running) => running === 'false',
    (error) => /no such|cannot connect/i.test(error.message), // it went away, maybe with the engine
  );
}
