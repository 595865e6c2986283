import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { isAlive, parseJson, readLines } from '#common';
import { portWindow, tempDir } from '../support.ts';

/** Stands for the container engine of one machine: its command runs the mounted app as a process of its own. */
export interface DockerDouble {
  /** What a program must be given to use it. */
  env: { PATH: string; ENV_DRIVER: 'docker'; ENV_DOCKER_ROOT: string; ENV_DOCKER_PORT_BASE: string };
  /** Where the driver keeps the apps. */
  root: string;
  /** The arguments of every call, oldest first. */
  calls(): string[][];
  /** The names of the containers that run. */
  running(): string[];
}

/** What the command keeps of a container between two calls. */
export interface Container {
  id: string;
  name: string;
  labels: string[];
  pid: number;
  port: number | null;
}

export async function installDocker(t: TestContext): Promise<DockerDouble> {
  // Asked for first, so that it runs while the folder still tells which containers there are.
  t.after(() => {
    for (const { pid } of containers()) if (isAlive(pid)) process.kill(-pid, 'SIGKILL');
  });
  const folder = tempDir(t);
  const root = path.join(folder, 'root');
  const state = path.join(folder, 'state');
  const command = path.join(folder, 'bin/docker');
  fs.mkdirSync(path.dirname(command));
  fs.mkdirSync(state);
  const program = path.join(import.meta.dirname, 'docker-command.ts');
  fs.writeFileSync(command, `#!/bin/sh\nexec '${process.execPath}' '${program}' '${state}' "$@"\n`, { mode: 0o755 });
  const containers = () =>
    fs.globSync('*.json', { cwd: state }).flatMap((name) => {
      const found = parseJson(fs.readFileSync(path.join(state, name), 'utf8'));
      return found ? [found as Container] : [];
    });
  return {
    root,
    env: {
      PATH: `${path.dirname(command)}${path.delimiter}${process.env.PATH}`,
      ENV_DRIVER: 'docker',
      ENV_DOCKER_ROOT: root,
      ENV_DOCKER_PORT_BASE: String(await portWindow(t)),
    },
    calls: () => readLines<{ args: string[] }>(path.join(state, 'calls.jsonl')).map(({ args }) => args),
    running: () =>
      containers()
        .filter(({ pid }) => isAlive(pid))
        .map(({ name }) => name),
  };
}
