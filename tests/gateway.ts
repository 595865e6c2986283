import { spawn } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { codeRoot, killTree, splitLines } from '#common';
import { tempDir } from './support.ts';

export interface GatewayReply {
  status: number;
  // biome-ignore lint/suspicious/noExplicitAny: a test states what it expects of the body
  body: any;
}

export interface TestGateway {
  /** Its address, such as `http://127.0.0.1:40123`. */
  url: string;
  /** The install folder of this gateway alone, with the shipped plugins in it. */
  install: string;
  userData: string;
  workspace: string;
  /** Every line printed so far. */
  output: string[];
  /** Ends it at once, as a crash would. */
  kill(): Promise<void>;
  /** Starts it again over the same folders, on another port. */
  restart(): Promise<TestGateway>;
  get(path: string, headers?: Record<string, string>): Promise<GatewayReply>;
  send(method: string, path: string, body?: unknown, headers?: Record<string, string>): Promise<GatewayReply>;
}

/** Starts the real gateway on a free port, over folders of the test's own; `env` comes on top of its settings. */
export async function startGateway(t: TestContext, env: Record<string, string> = {}): Promise<TestGateway> {
  const folder = tempDir(t);
  const install = path.join(folder, 'install');
  fs.mkdirSync(install);
  if (fs.existsSync(path.join(codeRoot, 'plugins'))) {
    fs.cpSync(path.join(codeRoot, 'plugins'), path.join(install, 'plugins'), { recursive: true });
  }
  // Modules of the copied plugins still import the program's own packages.
  for (const name of ['package.json', 'packages', 'node_modules'])
    fs.symlinkSync(path.join(codeRoot, name), path.join(install, name));
  return launch(t, folder, env);
}

async function launch(t: TestContext, folder: string, env: Record<string, string>): Promise<TestGateway> {
  const [install, userData, workspace] = ['install', 'user', 'workspace'].map((name) => path.join(folder, name)) as [
    string,
    string,
    string,
  ];
  const child = spawn(process.execPath, [path.join(codeRoot, 'services/mock/src/server.ts')], {
    cwd: install,
    detached: true,
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      PATH: process.env.PATH,
      HOME: folder,
      TMPDIR: process.env.TMPDIR,
      MOCK_PORT: '0',
      DAVUDOV_INSTALL_DIR: install,
      DAVUDOV_USERDATA: userData,
      DAVUDOV_WORKSPACE: workspace,
      ...env,
    },
  });
  const exited = new Promise<void>((resolve) => child.on('exit', () => resolve()));
  const kill = () => {
    killTree(child);
    return exited;
  };
  t.after(kill);
  const output: string[] = [];
  const url = await new Promise<string>((resolve, reject) => {
    const lines = splitLines((line) => {
      output.push(line);
      const address = /listening on (http:\S+)/.exec(line);
      if (address) resolve(address[1]!);
    });
    child.stdout.on('data', lines.write);
    child.stderr.on('data', lines.write);
    child.on('exit', () => reject(new Error(`the gateway ended before it listened:\n${output.join('\n')}`)));
  });
  const send: TestGateway['send'] = async (method, target, body, headers = {}) => {
    const reply = await fetch(url + target, {
      method,
      headers: { ...(body === undefined ? {} : { 'content-type': 'application/json' }), ...headers },
      body: body === undefined ? undefined : JSON.stringify(body),
    });
    const text = await reply.text();
    return { status: reply.status, body: text.startsWith('{') ? JSON.parse(text) : text };
  };
  return {
    url,
    install,
    userData,
    workspace,
    output,
    kill,
    restart: async () => {
      await kill();
      return launch(t, folder, env);
    },
    get: (target, headers) => send('GET', target, undefined, headers),
    send,
  };
}
