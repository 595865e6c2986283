/*
 * Runs the agent runtime's pages as a single child process and hands out the address that it
 * prints. A request first tries the known address and otherwise joins or begins a start, which
 * ends with an address, the child's exit or the time limit. `current` holds the child from its
 * spawn on, with an empty `url` until the address is found.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import fs from 'node:fs';
import { fetchJson, installPath, installRoot, withoutSecrets } from '#common';
import type { Workbench, WorkbenchStatus } from '#contracts/settings';
import { ensureFolder, gatewayBase } from '#profile';
import { bundledDsh, fixedPatch, patchFiles, resolveApiKey, resolveNode } from '#runtime';
import * as variables from '../variables.ts';

const START_LIMIT_MS = 45_000;
const ANSWER_LIMIT_MS = 4000;
/**
 * `\S` keeps the match within one word, so a local host and a token from two different addresses
 * are never joined.
 */
const ADDRESS = /https?:\/\/\S*?(?:localhost|127\.0\.0\.1)\S*?token=[\w-]+/;

/** The agent runtime's own pages, served by a child of this process. */
let current: { child: ChildProcess; url: string } | null = null;
/**
 * The start under way, shared by whoever asks meanwhile.
 */
let starting: Promise<Workbench> | null = null;

process.on('exit', stopWorkbench);

/** An address at which the workbench opens. Each is good for one visit, so `fresh` starts it anew for another one. */
export async function openWorkbench(fresh: boolean): Promise<Workbench> {
  const url = current?.url;
  // While a child is still starting its `url` is empty, so this check is skipped and the caller
  // joins the start below.
  if (!fresh && url && (await fetchJson(url, { timeoutMs: ANSWER_LIMIT_MS })).ok) {
    return { ready: true, url, reused: true };
  }
  // `??=` keeps a second caller from spawning another child. Clearing it in `finally` lets a
  // failed start be tried again.
  starting ??= startWorkbench().finally(() => {
    starting = null;
  });
  return starting;
}

export function workbenchStatus(): WorkbenchStatus {
  const url = current?.url.replace(/token=.*/, 'token=***') ?? '';
  return { running: current !== null, pid: current?.child.pid ?? null, url };
}

function stopWorkbench(): void {
  current?.child.kill();
  current = null;
}

async function startWorkbench(): Promise<Workbench> {
  const entry = bundledDsh();
  // Checked before the old child is stopped, so a missing runtime does not cost a running
  // workbench.
  if (!fs.existsSync(entry)) return { ready: false, url: '', error: 'dsh_not_found' };
  stopWorkbench();
  const patches = patchFiles();
  const child = spawnWorkbench(entry, patches.write('web', fixedPatch()));
  // The identity of this object tells the exit handler below whether its child is still the
  // current one.
  const own = { child, url: '' };
  current = own;
  const ended = new Promise<'exited'>((resolve) => {
    const clear = () => {
      patches.discard();
      if (current === own) current = null; // a later one may run by now
      resolve('exited');
    };
    child.on('exit', clear);
    // A child that could not be spawned reports `error` and may never emit `exit`, so both lead to
    // the same clearing.
    child.on('error', clear);
  });
  // `unref` keeps this timer from holding the process open after the race is decided.
  const timeout = new Promise<'timeout'>((resolve) => setTimeout(resolve, START_LIMIT_MS, 'timeout').unref());
  const found = await Promise.race([addressOf(child), ended, timeout]);
  if (found === 'exited' || found === 'timeout') return { ready: false, url: '', error: found };
  own.url = found;
  return { ready: true, url: found, error: null };
}

function spawnWorkbench(entry: string, patch: string): ChildProcess {
  const home = installPath('dsh-home');
  ensureFolder(home);
  const port = variables.workbenchPort();
  const args = [entry, '--profile', 'web', '--patch', patch, '--no-open', '--port', port];
  return spawn(resolveNode(), args, {
    cwd: installRoot(),
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      ...withoutSecrets(),
      DSH_HOME: home,
      DEEPSEEK_API_KEY: resolveApiKey(),
      DSH_WEB_PORT: port,
      DAVUDOV_MOCK: gatewayBase(),
      DAVUDOV_APP: 'demo-app',
    },
  });
}

/** The first address that the child prints on either stream. */
function addressOf({ stdout, stderr }: ChildProcess): Promise<string> {
  // Never settles if no address comes; the race in `startWorkbench` ends the wait.
  return new Promise((resolve) => {
    let printed = '';
    let pause: NodeJS.Timeout | undefined;
    const look = () => {
      const address = ADDRESS.exec(printed)?.[0];
      if (address) resolve(address);
    };
    for (const stream of [stdout!, stderr!]) {
      stream.setEncoding('utf8').on('data', (text: string) => {
        // Both streams share one buffer, cut to its last 10,000 characters so that a talkative
        // child cannot make it grow.
        printed = (printed + text).slice(-10_000);
        clearTimeout(pause);
        pause = setTimeout(look, text.endsWith('\n') ? 0 : 100); // the rest of the token may still come
      });
    }
  });
}
