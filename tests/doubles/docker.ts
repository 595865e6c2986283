import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { isAlive, parseJson, readLines } from '#common';
import { portWindow, tempDir } from '../support.ts';
import { AWAY, BY_ENGINE, type Container } from './docker-state.ts';

/**
 * A container engine for one machine. Usually a stand-in: its command runs the mounted app as a process of its own. With
 * `CONTAINER_ENGINE` (see `scripts/ci/containers.sh`) it is the real one.
 */
export interface DockerDouble {
  /** What a program must be given to use it. */
  env: { PATH: string; ENV_DRIVER: 'docker'; ENV_DOCKER_ROOT: string; ENV_DOCKER_PORT_BASE: string };
  /** Where the driver keeps the apps. */
  root: string;
  /** The arguments of every call, oldest first. */
  calls(): string[][];
  /** The names of the containers that run. */
  running(): string[];
  /** Where the app answers that was started last, healthy or not. */
  lastPort(): number;
  /** Those of them whose folder was replaced under them: they go on, but their files are gone. */
  emptied(): string[];
  /** Ends the engine, and every container with it. Those of a real one that is killed end when it returns. */
  stopEngine(signal?: 'TERM' | 'KILL'): void;
  /** Starts it, and what is to return with it. */
  startEngine(): void;
}

export async function installDocker(t: TestContext): Promise<DockerDouble> {
  const engine = process.env.CONTAINER_ENGINE ? realEngine(t, process.env.CONTAINER_ENGINE) : standIn(t);
  const { command, folder, ...rest } = engine;
  const root = path.join(folder, 'root');
  return {
    root,
    env: {
      PATH: `${path.dirname(command)}${path.delimiter}${process.env.PATH}`,
      ENV_DRIVER: 'docker',
      ENV_DOCKER_ROOT: root,
      ENV_DOCKER_PORT_BASE: String(await portWindow(t)),
    },
    ...rest,
    lastPort() {
      const run = rest.calls().findLast((args) => args[0] === 'run' && args.includes('-p'));
      return Number(run?.[run.indexOf('-p') + 1]?.split(':')[1]);
    },
  };
}

type Engine = Omit<DockerDouble, 'env' | 'root' | 'lastPort'> & { folder: string; command: string };

function standIn(t: TestContext): Engine {
  // Asked for first, so that it runs while the folder still tells which containers there are.
  t.after(() => {
    for (const { pid } of containers()) if (isAlive(pid)) process.kill(-pid, 'SIGKILL');
  });
  const folder = tempDir(t);
  const state = path.join(folder, 'state');
  fs.mkdirSync(state);
  const program = path.join(import.meta.dirname, 'docker-command.ts');
  const command = script(folder, `exec '${process.execPath}' '${program}' '${state}' "$@"`);
  const away = path.join(state, AWAY);
  const containers = () =>
    fs.globSync('*.json', { cwd: state }).flatMap((name) => {
      const found = parseJson(fs.readFileSync(path.join(state, name), 'utf8'));
      return found ? [found as Container] : [];
    });
  const live = () => containers().filter(({ pid }) => isAlive(pid));
  return {
    folder,
    command,
    calls: () => readLines<{ args: string[] }>(path.join(state, 'calls.jsonl')).map(({ args }) => args),
    running: () => live().map(({ name }) => name),
    emptied: () =>
      live()
        .filter(({ folder, inode }) => folder && fs.statSync(folder, { throwIfNoEntry: false })?.ino !== inode)
        .map(({ name }) => name),
    stopEngine() {
      fs.writeFileSync(away, '');
      for (const { pid } of live()) process.kill(-pid, 'SIGKILL');
    },
    startEngine() {
      const env = { ...process.env, [BY_ENGINE]: '1' };
      for (const { name, returns } of containers()) if (returns) execFileSync(command, ['start', name], { env });
      fs.rmSync(away);
    },
  };
}

/** The engine that others have started for these tests, with a note of every call. `place` holds what starts and ends it. */
function realEngine(t: TestContext, place: string): Engine {
  t.after(() => {
    if (own().size) docker('rm', '-f', ...own());
  });
  const folder = tempDir(t);
  const notes = path.join(folder, 'calls');
  fs.writeFileSync(notes, '');
  const [between, end] = ['\x1f', '\x1e'];
  const note = `args=$(printf '%s${between}' "$@")\nprintf '%s${end}' "$args" >>'${notes}'`;
  const env = { DOCKER_HOST: `unix://${place}/socket` };
  const command = script(folder, `${note}\nDOCKER_HOST='${env.DOCKER_HOST}' exec '${place}/docker' "$@"`);
  const docker = (...args: string[]) =>
    execFileSync(`${place}/docker`, args, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'], env });
  const calls = () =>
    fs
      .readFileSync(notes, 'utf8')
      .split(end)
      .slice(0, -1)
      .map((args) => args.split(between).slice(0, -1));
  const own = () => new Set(calls().flatMap((args) => args.filter((arg) => arg.startsWith('davudov-vm-'))));
  const running = () =>
    docker('ps', '--format', '{{.Names}}')
      .split('\n')
      .filter((name) => own().has(name));
  const hasFiles = (name: string) => {
    try {
      return Boolean(docker('exec', name, 'ls', '/app/index.mjs'));
    } catch {
      return false;
    }
  };
  return {
    folder,
    command,
    calls,
    running,
    emptied: () => running().filter((name) => !hasFiles(name)),
    stopEngine: (signal = 'TERM') => void execFileSync(`${place}/stop`, [signal], { stdio: 'ignore' }),
    startEngine: () => void execFileSync(`${place}/start`, { stdio: 'ignore' }),
  };
}

function script(folder: string, text: string): string {
  const file = path.join(folder, 'bin/docker');
  fs.mkdirSync(path.dirname(file));
  fs.writeFileSync(file, `#!/bin/sh\n${text}\n`, { mode: 0o755 });
  return file;
}
