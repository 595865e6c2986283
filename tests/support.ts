import { spawnSync } from 'node:child_process';
import fs from 'node:fs';
import { createServer, type RequestListener, type Server } from 'node:http';
import os from 'node:os';
import path from 'node:path';
import type { TestContext } from 'node:test';

/** A folder of the test's own, gone when the test has ended. */
export function tempDir(t: TestContext): string {
  const folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'tarnello-')));
  t.after(() => {
    try {
      fs.rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    } catch (error) {
      if (process.platform !== 'win32') throw error; // there, a program that still ends holds the folder it works in
    }
  });
  return folder;
}

/** Sets environment variables for the length of a test; undefined removes one. */
export function setEnv(t: TestContext, values: Record<string, string | undefined>): void {
  for (const [name, value] of Object.entries(values)) {
    const before = process.env[name];
    t.after(() => {
      if (before === undefined) delete process.env[name];
      else process.env[name] = before;
    });
    if (value === undefined) delete process.env[name];
    else process.env[name] = value;
  }
}

/**
 * Serves on a port of its own and gives the address; closed when the test has ended. Whoever goes on asking there for a
 * moment disturbs no other test.
 */
export async function serve(t: TestContext, listener: RequestListener | Server): Promise<string> {
  const server = typeof listener === 'function' ? createServer(listener) : listener;
  const port = await freePort();
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve));
  t.after(() => {
    server.closeAllConnections();
    return new Promise((resolve) => server.close(resolve));
  });
  return `http://127.0.0.1:${port}`;
}

const PORTS = 6000;

/**
 * A port for a program that has to be told one, or that nobody listens on. Until this process ends no other test gets
 * it: a second port, held meanwhile, stands for it. Both lie below those that the system hands out by itself.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = 20_000 + Math.floor(Math.random() * PORTS);
    const guard = createServer();
    if (!(await listens(guard, port + PORTS))) continue;
    guard.unref();
    const server = createServer();
    if (!(await listens(server, port))) continue;
    await new Promise((resolve) => server.close(resolve));
    return port;
  }
}

/** Whether the port was free; then the server has it. */
function listens(server: Server, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    server.once('error', () => resolve(false)).listen(port, '127.0.0.1', () => resolve(true));
  });
}

const WINDOW = 240;

/**
 * The first of 240 ports that are this test's alone, for programs that choose theirs by themselves and come back to
 * them: between two starts, another test's program would else take the place. They lie below those of `freePort`.
 */
export async function portWindow(t: TestContext): Promise<number> {
  for (;;) {
    const guard = 10_000 + WINDOW * Math.floor(Math.random() * 40);
    const server = createServer();
    if (!(await listens(server, guard))) continue;
    // Last of all: the programs on these ports end with hooks that the test adds after this one.
    t.after(() => {
      t.after(() => new Promise((resolve) => server.close(resolve)));
    });
    return guard + 1;
  }
}

/** Whether the machine has a program. Node is all that it must have, so tests do without any other. */
export function hasProgram(name: string): boolean {
  return spawnSync(name, ['--version']).error === undefined;
}

/** For a test that is about such a program: `test(name, needs('git'), …)`. */
export function needs(program: string): { skip: string | false } {
  return { skip: !hasProgram(program) && `this machine has no ${program}` };
}

/** For a test about rights, links or signals as only other systems than Windows have them. */
export const notOnWindows = { skip: process.platform === 'win32' && 'Windows does this in another way' };

/** Whether only its owner may read a file. On Windows that depends on the folder, which is the user's own. */
export function isPrivate(file: string): boolean {
  return process.platform === 'win32' || (fs.statSync(file).mode & 0o077) === 0;
}

/**
 * Processor time that this process has used, in milliseconds. For limits: by the clock, a busy machine would count.
 */
export function usedMs(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}

/** Waits until something holds, asking again every few milliseconds; fails with `what` after the limit. */
export async function until<T>(what: string, ask: () => T | Promise<T>, limitMs = 240_000): Promise<NonNullable<T>> {
  const end = Date.now() + limitMs;
  for (;;) {
    const answer = await ask();
    if (answer) return answer as NonNullable<T>;
    if (Date.now() > end) throw new Error(`waited ${limitMs} ms in vain for: ${what}`);
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
}
