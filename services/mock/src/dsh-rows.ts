import fs from 'node:fs';
import path from 'node:path';
import {
  type ChildResult,
  describeError,
  installPath,
  installRoot,
  isRecord,
  readJson,
  runChild,
  serial,
  textOf,
  withoutSecrets,
} from '#common';
import type { BuiltinConfig, EngineRows } from '#contracts/abilities';
import type { EngineProbe } from '#contracts/settings';
import {
  buildBuiltinPatch,
  capabilityPath,
  DEFAULT_ENGINE_ROWS,
  DEFAULTS,
  readEngineRows,
  resolveDsh,
  resolveNode,
  writeEngineRows,
} from '#runtime';
import * as variables from './variables.ts';

const PROBE_TIMEOUT_MS = 30_000;
const CACHE_TTL_MS = 7 * 86_400_000;

export interface ProbeRequest {
  /** Asks the agent runtime even when its last answer is still good. */
  force?: boolean;
  /** The settings that are about to be saved. */
  config?: BuiltinConfig;
}

/**
 * Which optional rows the installed agent runtime has. A patch that names a missing one keeps every turn from starting,
 * so the runtime itself is asked; turns only read what was found.
 */
export async function ensureEngineRows({ force = false, config }: ProbeRequest = {}): Promise<EngineProbe> {
  const known = () => (force ? null : freshRows(config));
  const ask = () => probeEngineRows(config).catch(lastRows);
  return known() ?? serial('engine-rows', () => known() ?? ask());
}

/** Serves when a probe breaks off. */
function lastRows(fault: unknown): EngineProbe {
  return { ...readEngineRows(installRoot()), checked: false, reason: describeError(fault), fromCache: true };
}

function freshRows(config: BuiltinConfig | undefined): EngineProbe | null {
  const rows = readEngineRows(installRoot());
  const { version, stamp } = engineStamp(resolveDshBin());
  const current = rows.checked && rows.version === version && rows.stamp === stamp;
  if (!current || !(Date.now() - Date.parse(rows.at) < CACHE_TTL_MS)) return null;
  // A probe made while goals were off has not tried the row that switching them on writes.
  const untried = config?.goal.enabled && rows.goal && !wasGoalVerified();
  return untried ? null : { ...rows, fromCache: true };
}

function wasGoalVerified(): boolean {
  return lastRecord().goalVerified === true;
}

function lastRecord(): Record<string, unknown> {
  return readJson(capabilityPath(installRoot()), {}, isRecord);
}

/** The row behind each ability that every runtime is expected to have. */
const ABILITY_ROWS = {
  subagent: 'subagent',
  web: 'tool-web',
  terminal: process.platform === 'win32' ? 'tool-pwsh' : 'tool-bash',
};

export type Ability = keyof typeof ABILITY_ROWS;

/** The abilities that the installed agent runtime was asked for and doesn't have. */
export function lackingAbilities(): Ability[] {
  const { checked, lacks } = lastRecord();
  const abilities = Object.keys(ABILITY_ROWS) as Ability[];
  return checked === true && Array.isArray(lacks) ? abilities.filter((ability) => lacks.includes(ability)) : [];
}

/** Asks the agent runtime and keeps the answer. When it can't be asked, the usual rows are assumed. */
export async function probeEngineRows(config: BuiltinConfig = DEFAULTS): Promise<EngineProbe> {
  const startedAt = Date.now();
  const bin = resolveDshBin();
  const found = await askRows(bin);
  const goal = found.checked && found.rows.goal && config.goal.enabled ? await tryGoal(bin, config, found.rows) : null;
  const rows = { ...found.rows, goal: found.rows.goal && goal?.verified !== false };
  const record = {
    ...engineStamp(bin),
    bin,
    at: new Date().toISOString(),
    checked: found.checked,
    rows,
    goalVerified: goal?.verified === true,
    reason: goal?.reason ?? found.reason,
    ms: Date.now() - startedAt,
    lacks: found.lacks,
  };
  try {
    writeEngineRows(installRoot(), record);
  } catch (error) {
    console.warn(`[davudov] 引擎能力缓存写入失败（只在本次生效）：${describeError(error)}`);
  }
  const { rows: _, lacks: __, ...rest } = record;
  return { ...rows, ...rest, fromCache: false };
}

interface Found {
  checked: boolean;
  rows: EngineRows;
  lacks: Ability[];
  reason: string;
}

async function askRows(bin: string): Promise<Found> {
  const failed = (outcome: string) => ({
    checked: false,
    rows: DEFAULT_ENGINE_ROWS,
    lacks: [],
    reason: `dump-config 失败${outcome}`,
  });
  if (!isThere(bin)) return failed('(code=-1)：dsh_not_found');
  const run = await runDsh(bin, ['--profile', 'headless', '--dump-config']);
  if (!run.ok || !run.stdout) return failed(outcomeOf(run));
  const ids = new Set([...run.stdout.matchAll(/^[ \t]*- id:[ \t]*([\w.-]+)[ \t]*$/gm)].map(([, id]) => id));
  const lacks = (Object.keys(ABILITY_ROWS) as Ability[]).filter((ability) => !ids.has(ABILITY_ROWS[ability]));
  return { checked: true, rows: { goal: ids.has('goal'), schedule: ids.has('schedule') }, lacks, reason: '' };
}

/** Whether the runtime takes the patch that these settings make, with the limit of rounds in it. */
async function tryGoal(
  bin: string,
  config: BuiltinConfig,
  rows: EngineRows,
): Promise<{ verified: boolean; reason: string }> {
  const file = installPath('var', `probe-builtin-${process.pid}.patch.yml`);
  try {
    fs.mkdirSync(path.dirname(file), { recursive: true });
    fs.writeFileSync(file, buildBuiltinPatch(config, rows));
    const run = await runDsh(bin, ['--profile', 'headless', '--patch', file, '--dump-config']);
    const limit = new RegExp(`defaultMaxGoalRounds:\\s*${config.goal.maxRounds}(?!\\d)`);
    const verified = run.ok && limit.test(run.stdout);
    return { verified, reason: verified ? '' : `带余额补丁组合失败${outcomeOf(run)}` };
  } catch (error) {
    return { verified: false, reason: `schema 校验异常：${describeError(error)}` };
  } finally {
    await fs.promises.rm(file, { force: true }).catch(() => {}); // the next probe writes over it
  }
}

function outcomeOf({ code, error, stderr }: ChildResult): string {
  const [line = ''] = (error || stderr).trim().split('\n');
  return `(code=${code ?? -1})${line && `：${line}`}`;
}

const leaving = new AbortController();
process.on('exit', () => leaving.abort());

function runDsh(bin: string, args: string[]): Promise<ChildResult> {
  const archive = archiveOf(bin);
  const key = variables.modelKey() || 'no-model-is-called'; // without any key the runtime may not start
  return runChild((archive && applicationOf(archive)) || resolveNode(), [bin, ...args], {
    env: { ...withoutSecrets(), DEEPSEEK_API_KEY: key, ...(archive && { ELECTRON_RUN_AS_NODE: '1' }) },
    timeoutMs: PROBE_TIMEOUT_MS,
    signal: leaving.signal,
  });
}

/** The agent runtime's entry script, also where it is packed into the archive of a desktop application. */
function resolveDshBin(): string {
  const { bin } = resolveDsh();
  const { LOCALAPPDATA, ProgramFiles } = process.env;
  const packed = [LOCALAPPDATA && path.join(LOCALAPPDATA, 'Programs'), ProgramFiles]
    .filter((folder) => folder !== undefined)
    .map((folder) => path.join(folder, 'DSH', 'resources', 'app.asar', 'bin', 'dsh.js'));
  return [bin, ...packed].find(isThere) ?? bin;
}

function isThere(entry: string): boolean {
  return fs.existsSync(archiveOf(entry) || entry);
}

/** The archive that holds a file; empty for an ordinary file. */
function archiveOf(file: string): string {
  return /^.*?\.asar(?=[\\/])/.exec(file)?.[0] ?? '';
}

/** Only the desktop application's own program reads its archive. */
function applicationOf(archive: string): string {
  const folder = path.join(path.dirname(archive), '..');
  const program = fs.readdirSync(folder).find((name) => /^(?!uninstall|elevate).*\.exe$/i.test(name));
  return program ? path.join(folder, program) : '';
}

/** What tells one installed agent runtime from another; empty texts where nothing does. */
export function engineStamp(bin: string): { version: string; stamp: string } {
  const manifest = path.join(path.dirname(bin), '..', 'package.json');
  const { version } = readJson<Record<string, unknown>>(manifest, {}, isRecord);
  const marked = fs.existsSync(manifest) ? manifest : archiveOf(bin) || bin;
  const stat = fs.statSync(marked, { throwIfNoEntry: false });
  return { version: textOf(version), stamp: stat ? String(Math.floor(stat.mtimeMs)) : '' };
}
