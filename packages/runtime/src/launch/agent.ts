import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { installPath, isRecord, readJson, textOf, withoutSlash } from '#common';

export interface AgentEntry {
  /** The agent runtime's command-line entry script. */
  bin: string;
  source: 'env' | 'bundled' | 'machine';
  exists: boolean;
}

/** The agent runtime in use: the one that `DAVUDOV_DSH_BIN` names, the install's own, or one installed on the machine. */
export function resolveDsh(): AgentEntry {
  if (process.env.DAVUDOV_DSH_BIN) {
    const bin = path.resolve(process.env.DAVUDOV_DSH_BIN); // it is started in another folder than this process
    return { bin, source: 'env', exists: fs.existsSync(bin) };
  }
  const bundled = bundledDsh();
  if (fs.existsSync(bundled)) return { bin: bundled, source: 'bundled', exists: true };
  const places = machinePlaces().map(agentEntryIn);
  const found = places.find((bin) => fs.existsSync(bin));
  return { bin: found ?? places.at(-1)!, source: 'machine', exists: found !== undefined };
}

/** Where the install folder's own agent runtime has its entry script, whether or not it is there. */
export function bundledDsh(): string {
  return agentEntryIn(installPath('dsh'));
}

/** The entry script that the agent runtime's package names as its command, else the usual place. */
export function agentEntryIn(folder: string): string {
  const { bin } = readJson<{ bin?: unknown }>(path.join(folder, 'package.json'), {}, isRecord);
  const named = textOf(isRecord(bin) ? Object.values(bin)[0] : bin);
  return path.join(folder, named || 'bin/dsh.js');
}

function machinePlaces(): string[] {
  const { LOCALAPPDATA, ProgramFiles } = process.env;
  return [
    ...(LOCALAPPDATA ? [path.join(LOCALAPPDATA, 'Programs', 'DSH', 'resources', 'app.asar.unpacked')] : []),
    ...(ProgramFiles ? [path.join(ProgramFiles, 'DSH', 'resources', 'app.asar.unpacked')] : []),
    path.join(os.homedir(), '.dsh', 'app'),
  ];
}

/** The program that runs the agent runtime and the tool servers. */
export function resolveNode(): string {
  if (process.env.DAVUDOV_NODE) return process.env.DAVUDOV_NODE;
  const bundled = installPath('runtime', process.platform === 'win32' ? 'node.exe' : 'node');
  return fs.existsSync(bundled) ? bundled : process.execPath;
}

/** The model's API key; empty when there is none. */
export function resolveApiKey(): string {
  if (process.env.DEEPSEEK_API_KEY) return process.env.DEEPSEEK_API_KEY.trim();
  const saved = textOf(readConfig('model.json').apiKey);
  if (saved && !saved.startsWith('<')) return saved;
  try {
    return fs.readFileSync(path.join(os.homedir(), '.dsh', 'secrets', 'deepseek.key'), 'utf8').trim();
  } catch {
    return '';
  }
}

const VENDOR_BASE = /^https?:\/\/api\.deepseek\.com(\/v1)?$/i;

/** The model endpoint and the model's name, as saved in the settings. */
export function resolveModelConfig(): { baseUrl: string; model: string } {
  const { baseUrl, model } = readConfig('model.json');
  const base = withoutSlash(textOf(baseUrl));
  return {
    // the agent runtime talks to the vendor at another level than the one that people copy from its documentation
    baseUrl: VENDOR_BASE.test(base) ? 'https://api.deepseek.com/anthropic' : base,
    model: typeof model === 'string' ? model : '',
  };
}

export interface RuntimeConfig {
  /** Seconds without any output after which a run counts as stalled. */
  stallSeconds: number;
  /** Attempts of one turn, the first included. */
  retries: number;
}

export function readRuntimeConfig(): RuntimeConfig {
  const { stallSeconds, retries } = readConfig('runtime.json');
  return {
    stallSeconds: typeof stallSeconds === 'number' && stallSeconds >= 15 ? stallSeconds : 120,
    retries: typeof retries === 'number' && retries >= 1 ? Math.min(5, retries) : 3,
  };
}

function readConfig(name: string): Record<string, unknown> {
  return readJson(installPath('config', name), {}, isRecord);
}
