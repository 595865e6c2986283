import fs from 'node:fs';
import path from 'node:path';
import { asList, codeRoot, describeError, isRecord } from '#common';

/** Which checks belong to which part of the repository. An entry is a script, or a folder of tests. */
export interface ModuleTable {
  modules: Record<string, Module>;
  /** Run for every change. */
  always: string[];
  /** Run when a change hits no module. */
  fallback: string[];
  /** They want local keys or somebody who watches, so they run only when asked for. */
  manual: string[];
  windowsOnly: string[];
}

interface Module {
  /** A file belongs to the module when its path begins with one of these … */
  paths: string[];
  /** … and with none of these. */
  exclude?: string[];
  tests: string[];
}

export interface SelectionOptions {
  changed: string[];
  all?: boolean;
  includeManual?: boolean;
  platform?: string;
}

export interface Selection {
  changed: string[];
  /** The modules whose checks are planned. */
  modules: string[];
  /** The plan, in its order. */
  tests: string[];
  always: string[];
  fallback: string[];
  /** Everything was selected. */
  full: boolean;
  /** What was left out because it is manual; absent when nothing could be. */
  skipped?: string[];
  platform?: string;
}

/** Whoever changes how checks are chosen gets all of them. */
export const FULL_TRIGGER_FILES = ['modules.json'];
export const FULL_TRIGGER_PREFIXES = ['scripts/ci/', '.ci/', '.github/'];

const SCRIPT = /\.(ts|mjs|js)$/i;
export const isScript = (entry: string): boolean => SCRIPT.test(entry);

export function loadModules(name = 'modules.json'): ModuleTable {
  const file = path.resolve(codeRoot, name);
  if (!fs.existsSync(file)) throw new Error(`找不到模块表：${file}`);
  const found = parse(file);
  if (!isRecord(found) || !isRecord(found.modules)) throw new Error('模块表缺少 modules 对象');
  for (const [module, value] of Object.entries(found.modules)) {
    const isWhole = isRecord(value) && Array.isArray(value.paths) && Array.isArray(value.tests);
    if (!isWhole) throw new Error(`模块 ${module} 缺少 paths/tests 数组`);
  }
  return {
    modules: found.modules as Record<string, Module>,
    always: asList(found.always),
    fallback: asList(found.fallback),
    manual: asList(found.manual),
    windowsOnly: asList(found.windowsOnly),
  };
}

function parse(file: string): unknown {
  try {
    return JSON.parse(fs.readFileSync(file, 'utf8'));
  } catch (error) {
    throw new Error(`模块表不是合法 JSON：${file}（${describeError(error)}）`);
  }
}

/** A path as the table writes it, whatever system or tool named it. */
export function normalizeFile(name: string): string {
  return name
    .trim()
    .replace(/^["']|["']$/g, '')
    .replaceAll('\\', '/')
    .replace(/^\.\//, '')
    .replace(/\/{2,}/g, '/');
}

export function computeSelection(table: ModuleTable, options: SelectionOptions): Selection {
  const { all = false, includeManual = false, platform } = options;
  const changed = [...new Set(options.changed.map(normalizeFile))].filter(Boolean);
  const full = all || changed.some(concernsAll);
  const hit = Object.keys(table.modules).filter(
    (name) => full || changed.some((file) => hits(table.modules[name]!, file)),
  );
  const { always, fallback, manual } = table;

  const plan = new Set(full || hit.length ? hit.flatMap((name) => table.modules[name]!.tests) : fallback);
  for (const entry of always) plan.add(entry);
  if (changed.some((file) => fallback.includes(file))) for (const entry of fallback) plan.add(entry);

  const leavesOut = manual.length > 0 && !includeManual;
  const wanted = [...plan].filter((entry) => !leavesOut || !manual.includes(entry));
  return {
    changed,
    modules: hit,
    tests: platform === undefined ? wanted : wanted.filter(runsOn(platform, table)),
    always,
    fallback,
    full,
    ...(leavesOut && { skipped: [...plan].filter((entry) => manual.includes(entry)) }),
    ...(platform !== undefined && { platform }),
  };
}

function concernsAll(file: string): boolean {
  return FULL_TRIGGER_FILES.includes(file) || FULL_TRIGGER_PREFIXES.some((prefix) => file.startsWith(prefix));
}

/** A changed check runs with its module, wherever it lies. */
function hits({ paths, exclude = [], tests }: Module, file: string): boolean {
  const isOwn = paths.some((prefix) => file.startsWith(prefix)) && !exclude.some((prefix) => file.startsWith(prefix));
  return isOwn || tests.some((entry) => file === entry || (!isScript(entry) && file.startsWith(asFolder(entry))));
}

const asFolder = (entry: string) => (entry.endsWith('/') ? entry : `${entry}/`);

function runsOn(platform: string, { windowsOnly }: ModuleTable): (entry: string) => boolean {
  if (platform === 'windows') return (entry) => windowsOnly.includes(entry);
  if (platform === 'linux') return (entry) => !windowsOnly.includes(entry);
  throw new Error('--platform 只能是 linux 或 windows');
}
