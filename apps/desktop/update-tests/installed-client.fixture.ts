import { spawn } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { codeRoot, isAlive, readLines } from '#common';
import { tempDir, until } from '#tests/support';
import { updateFiles } from '../updater/files.ts';
import { readRun } from '../updater/installing.ts';

export interface ClientEvent {
  event: string;
  version: string;
  pid: number;
  args?: string;
  state?: string;
  error?: string;
}

/** An installed client in folders of the test's own, with setup programs that install other versions of it. */
export interface InstalledClient {
  install: string;
  /** The program itself, below `install`. */
  app: string;
  updates: string;
  env: Record<string, string>;
  events(): ClientEvent[];
  /** The first event, from the `from`th on, that is called so. */
  event(name: string, from?: number): Promise<ClientEvent>;
  /** Starts it as a click does; gives its exit code. */
  start(...args: string[]): Promise<number | null>;
  /** Ends whatever runs of it. */
  stop(): Promise<void>;
  /** The setup program of a version. While a file `hold` lies in `setups`, it works and works. */
  setup(version: string, files?: Record<string, string>): Buffer;
  setups: string;
}

/** What is installed of the project, and what a start of it runs. */
export interface InstalledProgram {
  parts: string[];
  script: string;
}

const UPDATER: InstalledProgram = {
  parts: ['package.json', 'packages/common', 'packages/artifact', 'packages/runtime/src', 'apps/desktop'],
  script: 'apps/desktop/update-tests/client.fixture.ts',
};

/** `files` come with version 1.0.0, beside the program. */
export function installClient(t: TestContext, files: Record<string, string>, program = UPDATER): InstalledClient {
  t.after(() => client.stop()); // before its folder goes
  const folder = tempDir(t);
  const [install, user, setups] = ['install', 'user', 'setups'].map((name) => path.join(folder, name)) as [
    string,
    string,
    string,
  ];
  const app = path.join(install, 'resources', 'app');
  for (const place of [install, user, setups]) fs.mkdirSync(place);
  writeProgram(app, program.parts, '1.0.0', files);
  for (const name of ['var', 'dsh-home']) write(path.join(app, name, 'mine.txt'), 'mine');
  const exe = path.join(install, 'DavudovTarnello.exe');
  const run = `exec "$home/runtime/node" "$home/${program.script}" "$@"`;
  write(exe, `#!/bin/sh\nhome="$(dirname "$0")/resources/app"\n${run}\n`, 0o755);

  const client: InstalledClient = {
    install,
    app,
    updates: path.join(user, 'updates'),
    setups,
    env: {},
    events: () => readLines<ClientEvent>(path.join(user, 'events.jsonl')),
    event: (name, from = 0) =>
      until(`the client to say "${name}", after ${JSON.stringify(client.events(), null, 1)}`, () =>
        client.events().find((one, place) => place >= from && one.event === name),
      ),
    start: (...args) => {
      const env = { PATH: process.env.PATH, HOME: folder, DAVUDOV_USERDATA: user, ...client.env };
      const child = spawn(exe, args, { env, stdio: ['ignore', 'inherit', 'inherit'] });
      return new Promise((resolve, reject) => child.on('exit', resolve).on('error', reject));
    },
    async stop() {
      const installer = readRun(updateFiles(client.updates))?.pid ?? [];
      for (const pid of new Set([installer, ...client.events().map((one) => one.pid)].flat())) {
        if (!isAlive(pid)) continue;
        process.kill(pid, 'SIGKILL');
        await until(`process ${pid} to end`, () => !isAlive(pid));
      }
    },
    setup(version, more = {}) {
      writeProgram(path.join(setups, version), program.parts, version, { ...files, ...more });
      const run = `exec "${process.execPath}" "${path.join(setups, 'setup.ts')}" ${version} "$@"`;
      return Buffer.from(`MZ=stand-in\n${run}\n${'#'.repeat(400_000)}\n`);
    },
  };
  fs.copyFileSync(path.join(import.meta.dirname, 'setup.fixture.ts'), path.join(setups, 'setup.ts'));
  return client;
}

function writeProgram(root: string, parts: string[], version: string, files: Record<string, string>): void {
  for (const name of parts) {
    if (name === 'node_modules') {
      fs.symlinkSync(path.join(codeRoot, name), path.join(root, name)); // too large for a copy
      continue;
    }
    const filter = (source: string) => !source.endsWith('.test.ts');
    fs.cpSync(path.join(codeRoot, name), path.join(root, name), { recursive: true, filter });
  }
  write(path.join(root, 'runtime', 'node'), `#!/bin/sh\nexec "${process.execPath}" "$@"\n`, 0o755);
  write(path.join(root, 'version.json'), JSON.stringify({ version }));
  for (const [name, text] of Object.entries(files)) write(path.join(root, name), text);
}

function write(file: string, text: string, mode = 0o644): void {
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, text, { mode });
}
