import fs from 'node:fs';
import path from 'node:path';
import { replaceFile, serial } from '#common';
import type { AgentJob, AgentPayload, HostAdapter } from '#contracts/environment-agents';
import type { DeployPayload } from '#contracts/environment-releases';
import { askHealth } from '#environment-drivers';

const HEALTH_MS = 1500;

type Work = Pick<AgentJob, 'action' | 'payload'>;

/**
 * Does what the service asks for and gives what came of it. It fails as the driver does. After a line was cut, the
 * service may ask again while the work from before still goes on: changes of one environment wait for each other.
 */
export function runJob(work: Work, driver: HostAdapter, data: string): Promise<unknown> {
  if (work.action === 'health') return health(work.payload.vm.port);
  return serial(`environment:${work.payload.vm?.id}`, () => change(work, driver, data));
}

async function change({ action, payload }: Work, driver: HostAdapter, data: string): Promise<unknown> {
  const { vm, snap, takenPorts } = payload;
  const missing = () => new Error(`驱动 ${driver.driver} 不支持 ${action}`);
  switch (action) {
    case 'snapshot':
      return driver.snapshot?.(vm);
    case 'deploy':
      if (!driver.deploy) throw missing();
      // One at a time: packages of two apps may have the same name.
      return serial('deploy', () => driver.deploy!(vm, withPackage(payload, path.join(data, 'artifacts'))));
    case 'boot':
      return driver.bootService(vm, usableFolder(payload.dataDir) ?? data, takenPorts);
    case 'rollback':
      if (!driver.rollback) throw missing();
      return driver.rollback(vm, snap!, takenPorts);
    case 'stop':
      return driver.stopService(vm);
    case 'remove':
      return driver.remove?.(vm);
    default:
      throw new Error(`未知动作：${action}`);
  }
}

/**
 * What to deploy, with the package on this machine's disk. Without it the driver would start the code that is there and
 * call it the new version.
 */
function withPackage({ body = {}, artifactB64, artifactName }: AgentPayload, folder: string): DeployPayload {
  if (artifactB64) {
    const artifact = path.join(folder, lastPart(artifactName ?? ''));
    replaceFile(artifact, Buffer.from(artifactB64, 'base64'));
    return { ...body, artifact };
  }
  const { artifact } = body;
  if (artifact && !fs.existsSync(artifact)) {
    throw new Error(`制品没有随任务送达，本机也没有这个文件：${artifact}（超过 8 MiB 的制品不会随任务发送）`);
  }
  return body;
}

function lastPart(name: string): string {
  const last = path.basename(name.replaceAll('\\', '/'));
  return ['', '.', '..'].includes(last) ? 'app.vapp' : last;
}

/** The service names its own folder, which another machine may be unable to have. */
function usableFolder(folder: string | undefined): string | null {
  if (!folder) return null;
  try {
    fs.mkdirSync(path.join(folder, 'vms'), { recursive: true });
    return folder;
  } catch {
    return null;
  }
}

async function health(port: number | null): Promise<{ status: number }> {
  const reply = await askHealth(port!, HEALTH_MS);
  if (reply.error) throw new Error(reply.detail);
  if (!reply.ok) throw new Error(`health HTTP ${reply.status}`);
  return { status: reply.status };
}
