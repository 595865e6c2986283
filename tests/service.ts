import { spawn } from 'node:child_process';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { codeRoot, killTree, parseJson, splitLines } from '#common';
import { freePort, portWindow, tempDir } from './support.ts';

export interface ServiceReply {
  status: number;
  headers: Headers;
  // biome-ignore lint/suspicious/noExplicitAny: a test states what it expects of the body
  body: any;
}

export interface TestService {
  /** Its address, such as `http://127.0.0.1:20123`. */
  url: string;
  /** The install folder of this service alone: its `var/` and `config/` lie there. */
  folder: string;
  /** Every line that has arrived so far; what an answer has caused may still be on its way. */
  output: string[];
  /** Waits for a line that matches; fails when the program ends without it. */
  line(pattern: RegExp): Promise<RegExpExecArray>;
  /** Ends it at once, as a crash would. */
  kill(): Promise<void>;
  /** Ends it as an operator does, and gives its exit code. */
  stop(): Promise<number | null>;
  /** Starts it again over the same folder, at the same address; `env` comes on top of its settings. */
  restart(env?: Record<string, string>): Promise<TestService>;
  get(path: string, headers?: Record<string, string>): Promise<ServiceReply>;
  /** A record is sent as JSON; text and bytes go as they are. */
  send(method: string, path: string, body?: unknown, headers?: Record<string, string>): Promise<ServiceReply>;
}

/** By which variable each service is told its port. */
const PORTS = {
  data: 'DATA_PORT',
  envsvc: 'ENV_PORT',
  market: 'MARKET_PORT',
  release: 'RELEASE_PORT',
  sim: 'SIM_PORT',
  web: 'WEB_PORT',
  'webhook-relay': 'RELAY_PORT',
} as const;

export type ServiceName = keyof typeof PORTS;

/** Starts the real service on a free port, over a folder of the test's own. It is ready when this returns. */
export async function startService(
  t: TestContext,
  name: ServiceName,
  env: Record<string, string> = {},
): Promise<TestService> {
  const script = path.join(codeRoot, 'services', name, 'src/server.ts');
  const port = await freePort();
  const own: Record<string, string> = { [PORTS[name]]: String(port) };
  if (name === 'envsvc' && !env.ENV_DRIVER) own.ENV_MOCK_PORT_BASE = String(await portWindow(t));
  return launch(t, { script, folder: tempDir(t), port, env: { ...own, ...env } });
}

interface Launch {
  script: string;
  folder: string;
  port: number;
  env: Record<string, string>;
}

async function launch(t: TestContext, service: Launch): Promise<TestService> {
  const { script, folder, port, env } = service;
  const settings = { PATH: process.env.PATH, HOME: folder, TMPDIR: process.env.TMPDIR, DAVUDOV_INSTALL_DIR: folder };
  const program = startProgram(script, { ...settings, DAVUDOV_USERDATA: path.join(folder, 'user'), ...env }, folder);
  endAfter(t, program);
  await program.line(new RegExp(`:${port}\\b`));
  const url = `http://127.0.0.1:${port}`;
  return {
    url,
    folder,
    output: program.output,
    line: program.line,
    kill: program.kill,
    stop: program.stop,
    restart: async (more = {}) => {
      await program.kill();
      return launch(t, { ...service, env: { ...env, ...more } });
    },
    ...asking(url),
  };
}

/** The two ways in which tests ask a service. */
export function asking(url: string): Pick<TestService, 'get' | 'send'> {
  const send: TestService['send'] = async (method, target, body, headers = {}) => {
    const plain = body === undefined || typeof body === 'string' || body instanceof Uint8Array;
    const reply = await fetch(url + target, {
      method,
      headers: { ...(plain ? {} : { 'content-type': 'application/json' }), ...headers },
      body: plain ? (body as string | Uint8Array<ArrayBuffer> | undefined) : JSON.stringify(body),
      redirect: 'manual',
    });
    const text = await reply.text();
    const answer = { status: reply.status, body: /^[{[]/.test(text) ? (parseJson(text) ?? text) : text };
    // not enumerable, so that a test compares status and body at once
    return Object.defineProperty(answer, 'headers', { value: reply.headers }) as ServiceReply;
  };
  return { get: (target, headers) => send('GET', target, undefined, headers), send };
}

/** Ends a program with its test. If that failed, what the program said last may tell why. */
export function endAfter(t: TestContext, { kill, output }: Pick<TestService, 'kill' | 'output'>): void {
  t.after(async () => {
    await kill();
    if (!t.passed) t.diagnostic(output.slice(-20).join('\n'));
  });
}

const LAST_WORDS_MS = 3000;
const PATIENCE = path.join(import.meta.dirname, 'patience.cjs');

/** Starts a program of this project and collects what it prints. */
export function startProgram(script: string, env: NodeJS.ProcessEnv, cwd: string, args: string[] = []) {
  const child = spawn(process.execPath, [script, ...args], {
    cwd,
    detached: true,
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      NODE_COMPILE_CACHE: process.env.NODE_COMPILE_CACHE,
      NODE_OPTIONS: `--require ${JSON.stringify(PATIENCE)}`,
      ...env,
    },
  });
  const exited = new Promise<number | null>((resolve) =>
    child.on('exit', (code) => {
      const late = setTimeout(resolve, LAST_WORDS_MS, code); // something that it started may hold its output open
      child.on('close', () => {
        clearTimeout(late);
        resolve(code);
      });
    }),
  );
  let killed = false;
  const output: string[] = [];
  const waiting = new Set<(line: string) => void>();
  for (const stream of [child.stdout, child.stderr]) {
    const lines = splitLines((line) => {
      output.push(line);
      for (const heard of waiting) heard(line);
    });
    stream.on('data', lines.write).on('end', lines.end);
  }
  return {
    output,
    pid: child.pid!,
    /** Its exit code, once it has ended and all that it printed has arrived; null when it was killed. */
    exited,
    /** The first line that matches; fails when the program ends before it. */
    line: (pattern: RegExp) =>
      new Promise<RegExpExecArray>((resolve, reject) => {
        const look = (line: string) => {
          const found = pattern.exec(line);
          if (!found) return;
          waiting.delete(look);
          resolve(found);
        };
        waiting.add(look);
        output.forEach(look);
        void exited.then(() => reject(new Error(`${path.basename(script)} ended:\n${output.join('\n')}`)));
      }),
    async kill() {
      if (!killed) killTree(child); // once: later its number may be that of somebody else's program
      killed = true;
      await exited;
    },
    async stop() {
      child.kill('SIGTERM');
      return exited;
    },
  };
}
