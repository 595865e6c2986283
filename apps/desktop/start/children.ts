import { type ChildProcess, spawn } from 'node:child_process';
import { codeRoot, endInOrder, killTree } from '#common';
import { resolveNode } from '#runtime';

export type Log = (...words: unknown[]) => void;

/** The servers that belong to this program, and end with it. */
export interface Children {
  start(entry: string, args: string[], env: NodeJS.ProcessEnv): void;
  /** At once. */
  killChildren(): void;
  /** Gives them the time to keep what they have. */
  end(): Promise<void>;
}

export function createChildren(log: Log): Children {
  const running = new Set<ChildProcess>();
  return {
    start(entry, args, env) {
      const child = startChild(entry, args, env, log);
      running.add(child);
      child.once('exit', () => running.delete(child));
    },
    killChildren() {
      for (const child of running) killTree(child, 'SIGTERM');
      running.clear();
    },
    end: () => endInOrder(running),
  };
}

/** The channel between the two processes says nothing, but its end makes the child end: also when this program was killed. */
function startChild(entry: string, args: string[], env: NodeJS.ProcessEnv, log: Log): ChildProcess {
  const child = spawn(resolveNode(), [entry, ...args], {
    cwd: codeRoot,
    env,
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    windowsHide: true,
  });
  for (const stream of [child.stdout!, child.stderr!]) {
    stream.setEncoding('utf8').on('data', (text: string) => log(entry, text.trim()));
  }
  child.on('exit', (code) => log(entry, 'exited', code));
  child.on('error', (fault) => log(entry, fault.message));
  return child;
}
