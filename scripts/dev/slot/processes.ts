import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot, comesUp, holdsWithin, isAlive, killTree as killChild } from '#common';
import { commandOf } from '../../lib/ports.ts';
import { addressOf, SERVICES, type ServiceDef, type ServiceName } from './services.ts';
import { SLOTS, slotDir } from './slots.ts';
import type { SlotServiceRecord } from './state.ts';

/** Starts a service that outlives this process and writes to its log. */
export async function spawnService(
  slot: number,
  name: ServiceName,
  env: NodeJS.ProcessEnv,
): Promise<{ pid: number; log: string }> {
  const { entry, port, env: own }: ServiceDef = SERVICES[name];
  const ports = SLOTS[slot]!;
  const log = path.join(slotDir(slot), `${name}.log`);
  const texts = Object.entries(own(ports)).map(([variable, value]) => [variable, String(value)]);
  const pid = await spawnDetached({
    // The port tells this process from those of other slots: see `isRunning`.
    args: [path.join(codeRoot, entry), String(ports[port])],
    env: { ...env, ...Object.fromEntries(texts) },
    log,
    title: `\n===== ${new Date().toISOString()} start ${name} (slot ${slot}) =====\n`,
  });
  return { pid, log };
}

interface Detached {
  /** The program that runs it; the one that runs this process when empty. */
  runtime?: string;
  args: string[];
  env: NodeJS.ProcessEnv;
  log: string;
  /** Written before what the process writes. */
  title?: string;
}

/** Starts a program of this project that outlives this process. */
export async function spawnDetached({ runtime, args, env, log, title = '' }: Detached): Promise<number> {
  fs.mkdirSync(path.dirname(log), { recursive: true });
  const output = fs.openSync(log, 'a');
  try {
    fs.writeSync(output, title);
    const stdio = ['ignore', output, output] as const;
    const options = { cwd: codeRoot, env, detached: true, windowsHide: true, stdio: [...stdio] };
    const child = spawn(runtime || process.execPath, args, options);
    await once(child, 'spawn');
    child.unref();
    return child.pid!;
  } finally {
    fs.closeSync(output);
  }
}

export function alive(pid: unknown): boolean {
  return Number.isSafeInteger(pid) && Number(pid) > 0 && isAlive(Number(pid));
}

/**
 * Whether a recorded service still runs. Once it has ended, and above all after the machine was started anew, its number
 * may belong to another program, which is none of ours to end.
 */
export async function isRunning({ pid, port, script }: SlotServiceRecord): Promise<boolean> {
  if (!alive(pid)) return false;
  const command = (await commandOf(pid)).replaceAll('\\', '/');
  return !command || (command.includes(script) && command.endsWith(` ${port}`));
}

/** Ends a process with all that it started. It may be gone already. */
export function killTree(pid: unknown): void {
  if (!Number.isSafeInteger(pid) || Number(pid) <= 0) return;
  killChild({ pid: Number(pid), exitCode: null, signalCode: null, kill: (by) => signal(Number(pid), by) });
}

function signal(pid: number, by?: NodeJS.Signals | number): boolean {
  try {
    return process.kill(pid, by);
  } catch {
    return false; // it has ended
  }
}

const END_GRACE_MS = 5000;

/** Lets a service keep what it has and end its own programs, then kills what is left. */
export async function endService(pid: number): Promise<void> {
  if (process.platform !== 'win32') {
    signal(pid, 'SIGTERM');
    await ended(pid);
  }
  killTree(pid);
  await ended(pid);
}

async function ended(pid: number): Promise<void> {
  await holdsWithin(END_GRACE_MS, 20, () => !alive(pid));
}

export function healthUrl(slot: number, name: ServiceName): string {
  const { port, health } = SERVICES[name];
  return addressOf(SLOTS[slot]![port]) + health;
}

const HEALTH_LIMIT_MS = 30_000;

interface HealthOptions {
  /** The process that should answer. Once it has ended, nobody waits for it. */
  pid?: number;
  headers?: Record<string, string>;
}

/** Whether an address answers with a success within the limit. */
export async function waitHealth(
  url: string,
  limitMs = HEALTH_LIMIT_MS,
  options: HealthOptions = {},
): Promise<boolean> {
  const { pid, headers } = options;
  const hasEnded = () => pid !== undefined && !alive(pid);
  return comesUp(url, { limitMs, pauseMs: 400, timeoutMs: 2000, headers, hasEnded });
}

export function waitService(slot: number, name: ServiceName, limitMs?: number, pid?: number): Promise<boolean> {
  const token = name === 'bff' && process.env.WEB_AUTH_TOKEN?.trim(); // it lets nobody in without
  const headers: Record<string, string> = token ? { 'x-web-token': token } : {};
  return waitHealth(healthUrl(slot, name), limitMs, { pid, headers });
}
