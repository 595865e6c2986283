import { spawn } from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { codeRoot, endOf } from '#common';
import { isFree } from '../ports.ts';

/** Of this process's variables the gateway gets these alone: others may name folders and services that are in use. */
const OF_THE_SYSTEM = /^(PATH|HOME|USERPROFILE|SYSTEMROOT|TMPDIR|TEMP|TMP|TZ)$/i;

export type OwnGateway = Awaited<ReturnType<typeof startOwnGateway>>;

/** A gateway that a run starts for itself, over folders that are gone with it. */
export async function startOwnGateway(port: number, settings: Record<string, string>) {
  if (!(await isFree(port, '127.0.0.1'))) throw new Error(`端口 ${port} 已被占用`);
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarnello-run-'));
  const inherited = Object.entries(process.env).filter(([name]) => OF_THE_SYSTEM.test(name));
  const child = spawn(process.execPath, [path.join(codeRoot, 'services/mock/src/server.ts')], {
    cwd: codeRoot,
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'], // by the last one it notices when this program is gone
    env: {
      ...Object.fromEntries(inherited),
      DAVUDOV_INSTALL_DIR: path.join(folder, 'install'),
      DAVUDOV_USERDATA: path.join(folder, 'user'),
      DAVUDOV_WORKSPACE: path.join(folder, 'workspace'),
      MOCK_HOST: '127.0.0.1',
      MOCK_PORT: String(port),
      ...settings,
    },
  });
  const ended = endOf(child);
  const stderr = child.stderr!.resume();
  return {
    url: `http://127.0.0.1:${port}`,
    stderr,
    hasEnded: () => child.exitCode !== null || child.signalCode !== null,
    async stop(): Promise<void> {
      child.kill('SIGKILL');
      await ended;
      fs.rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
