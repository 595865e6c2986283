import fs from 'node:fs';
import { parse, stringify } from 'yaml';
import { describeError, isRecord } from '#common/text';

/** One switchable part of the agent. Patch files change rows by their id. */
export interface Row {
  id: string;
  /** The package that provides an inserted row. */
  name?: string;
  config?: Record<string, unknown>;
  disabled?: boolean;
}

export type Profile = Map<string, Row>;

const BASE: Row[] = [
  { id: 'agent-default-model', config: { provider: 'deepseek-official', model: 'deepseek-flash' } },
  { id: 'system-prompt', config: { personaPrefix: '' } },
  { id: 'tool-files' },
  { id: 'subagent', config: { maxDepth: 1, maxActiveSubagents: 8 } },
  { id: 'bash-sandbox', config: { timeoutMs: 60_000 } },
  { id: 'pwsh-sandbox', config: { timeoutMs: 60_000 } },
  { id: 'tool-bash' },
  { id: 'tool-pwsh' },
  { id: 'goal', config: { defaultMaxGoalRounds: 256 } },
  { id: 'tool-goal' },
  { id: 'command-goal' },
  { id: 'goal-round-driver' },
];

/** One set of patches serves every runtime, so rows of abilities that this one lacks may be changed, to no effect. */
const LACKING = ['web', 'tool-web'];

/** What inserted rows can be made of. */
const PACKAGES = { servers: '@vererivi-ru/der-mcp-client', present: '@vererivi-ru/der-tool-present' };

/** The base profile with the patch files laid over it in their order; throws when one does not fit. */
export function composeProfile(patches: string[]): Profile {
  const profile: Profile = new Map(BASE.map((row) => [row.id, { ...row }]));
  for (const file of patches) {
    try {
      applyPatch(profile, parse(fs.readFileSync(file, 'utf8')));
    } catch (error) {
      throw new Error(`the patch ${file} cannot be composed: ${describeError(error)}`);
    }
  }
  return profile;
}

function applyPatch(profile: Profile, patch: unknown): void {
  for (const item of listOf(patch ?? [])) {
    if ('insert' in item) {
      for (const row of listOf(item.insert)) insertRow(profile, row as unknown as Row);
      continue;
    }
    const row = profile.get(String(item.id));
    if (!row && LACKING.includes(String(item.id))) continue;
    if (!row) throw new Error(`the profile has no row "${item.id}"`);
    Object.assign(row, item);
  }
}

function insertRow(profile: Profile, row: Row): void {
  if (!row.id) throw new Error('an inserted row needs an id');
  if (!Object.values(PACKAGES).includes(row.name ?? '')) throw new Error(`unknown package "${row.name}"`);
  profile.set(row.id, row);
}

function listOf(value: unknown): Record<string, unknown>[] {
  if (!Array.isArray(value) || !value.every(isRecord)) throw new Error('a list of rows is expected');
  return value;
}

/** For a turn that may only talk. */
export function withoutTools(profile: Profile): Profile {
  return new Map([...profile].filter(([id]) => id === 'agent-default-model' || id === 'system-prompt'));
}

/** The rows as YAML, each beginning with a line `- id: <id>`. */
export function describeProfile(profile: Profile): string {
  return stringify([...profile.values()]);
}

/** A row's settings over their defaults; null when the row is off or missing. */
export function rowConfig<T extends object>(profile: Profile, id: string, defaults: T): T | null {
  const row = profile.get(id);
  return row && !row.disabled ? { ...defaults, ...row.config } : null;
}

/** The rows in use that a package provides. */
export function packagesOf(profile: Profile, kind: keyof typeof PACKAGES): Row[] {
  return [...profile.values()].filter((row) => row.name === PACKAGES[kind] && !row.disabled);
}
