// node scripts/run.mjs scripts/check-layers.ts [<root>] [--json]
// Tells which imports lead from a lower layer of the repository to a higher one.
import fs from 'node:fs';
import path from 'node:path';
import { isInside } from '#common/paths';
import { lineAt, readRootAndJson } from './lib/source-checks.ts';

/** Which layers each may import from. `scripts` may use anything. */
const ALLOWED: Record<string, string[]> = {
  packages: ['packages'],
  connectors: ['packages', 'connectors'],
  services: ['packages', 'services'],
  apps: ['apps'],
  tools: ['packages', 'services', 'connectors', 'tools'],
  packaging: ['packages', 'packaging'],
};
/** What a layer may use besides by the names of the package manifest, which lead to a package's face alone. */
const BY_NAME: Record<string, string[]> = { apps: ['packages'] };
const EXEMPT = 'scripts';
const LAYERS = new Set([...Object.keys(ALLOWED), EXEMPT]);

const SKIP_DIRS = new Set([
  'node_modules',
  'dist',
  'var',
  'dsh-home',
  'site',
  'site-live',
  '.git',
  '.wrangler',
  'build-cache',
  'coverage',
  'docs',
]);
const SOURCE = /\.[cm]?[jt]s$/;
const IMPORT = /(?:\bfrom\s*|\b(?:import|require)\s*\(\s*)(['"])([^'"\n]+)\1/g;

export interface LayerViolation {
  file: string;
  line: number;
  from: string;
  to: string;
  /** The import as written. */
  spec: string;
  rule: string;
}

export interface LayerReport {
  root: string;
  files: number;
  edges: number;
  exemptEdges: number;
  violations: LayerViolation[];
}

export function checkLayers(root: string): LayerReport {
  const report: LayerReport = { root: path.resolve(root), files: 0, edges: 0, exemptEdges: 0, violations: [] };
  const named = namesOf(report.root);
  for (const file of sourcesBelow(report.root)) {
    const from = unitOf(file);
    if (!from) continue;
    const text = readOrNull(path.join(report.root, file));
    if (text === null) continue;
    report.files++;
    for (const match of text.matchAll(IMPORT)) {
      const spec = match[2]!;
      const target = spec.startsWith('.') ? path.posix.join(path.posix.dirname(file), spec) : named(spec);
      const to = target && unitOf(target);
      if (!to || to === from) continue;
      report.edges++;
      const [source, layer] = [layerOf(from), layerOf(to)];
      if (source === EXEMPT) report.exemptEdges++;
      else if (!ALLOWED[source]!.includes(layer) && !(spec.startsWith('#') && BY_NAME[source]?.includes(layer))) {
        const rule = `${source} 不得依赖 ${layer}`;
        report.violations.push({ file, line: lineAt(text, match.index), from, to, spec, rule });
      }
    }
  }
  return report;
}

const layerOf = (unit: string) => unit.split('/')[0]!;

/** The package, service or program that a file belongs to, such as `packages/audit`; null outside the layers. */
function unitOf(file: string): string | null {
  const [layer, unit] = file.split('/');
  if (!layer || !LAYERS.has(layer)) return null;
  return unit ? `${layer}/${unit}` : layer;
}

function* sourcesBelow(root: string, folder = ''): Generator<string> {
  let entries: fs.Dirent[];
  try {
    entries = fs.readdirSync(path.join(root, folder), { withFileTypes: true });
  } catch {
    return; // a folder that can't be read holds nothing that could be built either
  }
  for (const entry of entries) {
    const name = path.posix.join(folder, entry.name);
    if (entry.isDirectory() && !SKIP_DIRS.has(entry.name)) yield* sourcesBelow(root, name);
    else if (entry.isFile() && SOURCE.test(entry.name)) yield name;
  }
}

/** Follows the `#` names of the package manifest to the file, relative to the root. */
function namesOf(root: string): (spec: string) => string | null {
  const { imports = {} } = JSON.parse(readOrNull(path.join(root, 'package.json')) ?? '{}');
  const patterns = Object.entries<string>(imports).map(([name, target]) => ({ parts: name.split('*'), target }));
  return (spec) => {
    if (!spec.startsWith('#')) return null; // a package from outside, or the platform's own
    const exact = imports[spec];
    if (exact) return path.posix.normalize(exact);
    for (const { parts, target } of patterns) {
      const [before, after] = parts;
      if (after === undefined || !spec.startsWith(before!) || !spec.endsWith(after)) continue;
      const file = target.replace('*', () => spec.slice(before!.length, spec.length - after.length));
      return isInside(root, path.join(root, file)) ? path.posix.normalize(file) : null;
    }
    return null;
  };
}

function readOrNull(file: string): string | null {
  try {
    return fs.readFileSync(file, 'utf8');
  } catch {
    return null;
  }
}

function print({ files, edges, exemptEdges, violations }: LayerReport): void {
  console.log(`扫描 ${files} 个文件，${edges} 条跨单元相对依赖（另有 ${exemptEdges} 条在 scripts/ 下豁免）\n`);
  if (!violations.length) {
    console.log('✅ 无层级违规');
    return;
  }
  for (const [rule, found] of Map.groupBy(violations, (violation) => violation.rule)) {
    console.log(`❌ ${rule}  —— ${found.length} 处`);
    for (const { file, line, from, to } of found) console.log(`   ${file}:${line}  ${from} → ${to}`);
    console.log('');
  }
  console.log(`合计 ${violations.length} 处违规。`);
}

if (import.meta.main) {
  const { root, json } = readRootAndJson(process.cwd());
  const report = checkLayers(root);
  if (report.files === 0) {
    console.error(`扫描失败：${report.root} 里没有可检查的源文件`); // a mistyped folder would pass for good
    process.exitCode = 2;
  } else {
    if (json) console.log(JSON.stringify(report, null, 2));
    else print(report);
    process.exitCode = report.violations.length ? 1 : 0;
  }
}
