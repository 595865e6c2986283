import { spawn } from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { codeRoot, endOf, splitLines } from '#common';

interface OwnGateway {
  url: string;
  stop(): Promise<void>;
}

interface GatewayOptions {
  port: number;
  settings: Record<string, string>;
  /** Is given what the gateway writes about errors. */
  onError?(text: string): void;
}

/** Of this process's variables the gateway gets these alone: others may name folders and services that are in use. */
const OF_THE_SYSTEM = /^(PATH|HOME|USERPROFILE|SYSTEMROOT|TMPDIR|TEMP|TMP|TZ)$/i;
const START_MS = 60_000;

/** A gateway that a run starts for itself, over folders that are gone with it. It listens when this returns. */
export async function startOwnGateway({ port, settings, onError }: GatewayOptions): Promise<OwnGateway> {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarnello-run-'));
  const inherited = Object.entries(process.env).filter(([name]) => OF_THE_SYSTEM.test(name));
  const child = spawn(process.execPath, [path.join(codeRoot, 'services/mock/src/server.ts')], {
    cwd: codeRoot,
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'], // by the last one it notices when this program is gone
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
  const stop = async () => {
    child.kill('SIGKILL');
    await ended;
    fs.rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  };
  child.stderr!.on('data', (text: Buffer) => onError?.(String(text)));
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  // Its own word counts: another gateway may answer at that port.
  const lines = splitLines((line) => {
    const [, url] = /listening on (http:\S+)/.exec(line) ?? [];
    if (url) resolve(url);
  });
  child.stdout!.on('data', lines.write);
  void ended.then(() => reject(new Error('它已退出')));
  const timer = setTimeout(() => reject(new Error('没有响应')), START_MS);
  try {
    return { url: await promise, stop };
  } catch (error) {
    await stop();
    throw error;
  } finally {
    clearTimeout(timer);
  }
}
