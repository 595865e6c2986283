// Stops documents that were read in the wrong encoding and saved again, before they are packaged.
// node scripts/run.mjs scripts/doc-encoding-check.ts [--all | --selftest | <file> …]
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot } from '#common';
import { decodeStrict, inspect, SHIPPED_DOCS } from './doc-encoding/inspect.ts';
import { selfTest } from './doc-encoding/selftest.ts';

export { decodeStrict, inspect, SHIPPED_DOCS, SUSPECT_CHARS, stripCode } from './doc-encoding/inspect.ts';

/**
 * Compared with the last part of a path, so such a folder is skipped at any depth.
 */
const SKIP_DIRS = ['.git', 'node_modules', 'var', 'dist', 'dsh', 'dsh-home', 'runtime', '_stage'];
const HITS_SHOWN = 5;

// Other modules can import the names exported above without setting off a check.
if (import.meta.main) {
  const args = process.argv.slice(2);
  process.exitCode = (args.includes('--selftest') ? selfTest() : checkDocuments(targets(args))) ? 0 : 1;
}

function targets(args: string[]): string[] {
  // Named files win over `--all`, which then has no effect.
  const files = args.filter((arg) => !arg.startsWith('--'));
  if (files.length) return files;
  if (!args.includes('--all')) return SHIPPED_DOCS;
  const skip = (name: string) => SKIP_DIRS.includes(path.basename(name));
  return fs.globSync('**/*.{md,MD,Md,mD}', { cwd: codeRoot, exclude: skip }).sort();
}

function checkDocuments(files: string[]): boolean {
  let examined = 0;
  let failed = 0;
  for (const name of files) {
    // Relative names count from the code root, not the current folder; absolute ones stay as they
    // are.
    const file = path.resolve(codeRoot, name);
    // A missing file is neither examined nor failed, so a run over missing files alone passes with
    // a count of 0.
    if (!fs.existsSync(file)) {
      console.log(`  · 跳过（不存在）${name}`);
      continue;
    }
    examined++;
    if (!isSound(name, file)) failed++;
  }
  if (!failed) {
    console.log(`\n编码闸门通过：${examined} 份文档都是合法 UTF-8，无二次编码怪字。`);
    return true;
  }
  console.log(`\n编码闸门失败：${failed}/${examined} 份文档被二次编码或不是合法 UTF-8。`);
  console.log('修法：用 git 里的干净版本重置该文件（不要用 PowerShell 5.1 的 Set-Content / Out-File 回写 md），');
  console.log('或重新另存为不带 BOM 的 UTF-8；本闸门全部通过后再打包。');
  return false;
}

function isSound(name: string, file: string): boolean {
  const bytes = fs.readFileSync(file);
  const text = decodeStrict(bytes);
  // Compared with null because an empty document decodes to an empty text, which is sound.
  if (text === null) {
    console.log(`  ✗ ${name} → invalid-utf8\n      字节不是合法 UTF-8（多半被 GBK 覆盖写过）`);
    return false;
  }
  const { ok, kind, hits } = inspect(text);
  if (ok) {
    console.log(`  ✓ ${path.relative(codeRoot, file)}（${bytes.length} B）`);
    return true;
  }
  // With `replacement-char` alone there may be no hits, and then no lines follow.
  console.log(`  ✗ ${name} → ${kind.join(' + ')}`);
  for (const { line, chars, text } of hits.slice(0, HITS_SHOWN)) console.log(`      第 ${line} 行 [${chars}] ${text}`);
  // With 8 damaged lines, 5 are printed and this tells of the other 3.
  if (hits.length > HITS_SHOWN) console.log(`      …… 另有 ${hits.length - HITS_SHOWN} 行`);
  return false;
}
