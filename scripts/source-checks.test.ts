/*
 * Tests the source checks by running them as child processes on small made-up repositories, and
 * reads the project's own chat script and styles for the last test. Exit codes carry the verdict:
 * 0 for nothing found, 1 for violations, 2 for a scan that could not be done. The expected files,
 * lines and rules are spelled out, so a changed rule or message in a check has to be changed here
 * too.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { codeRoot, runChild } from '#common';
import { tempDir } from '#tests/support';
import { readChatSource } from './lib/chat-source.ts';
import { readUiPolish, UI_POLISH_PARTS } from './lib/ui-polish-parts.ts';

/** A repository with these files, and what a check says of it. */
async function checked(t: TestContext, check: string, files: Record<string, string>) {
  const root = tempDir(t);
  for (const [name, text] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
    fs.writeFileSync(path.join(root, name), text);
  }
  const script = path.join(import.meta.dirname, `${check}.ts`);
  // Each check runs twice, once for people and once with --json. Both runs must end with the same
  // code, so the form of the report can't change the verdict.
  const plain = await runChild(process.execPath, [script, root]);
  const { stdout, code } = await runChild(process.execPath, [script, root, '--json']);
  assert.equal(plain.code, code);
  return { code, report: JSON.parse(stdout), said: plain.stdout };
}

test('imports that lead to a higher layer are found, however they are written', async (t) => {
  // Aliases are resolved through this map: #drivers names no layer itself, but leads into services
  // and so is a violation for a connector.
  const imports = {
    '#common': './packages/common/src/index.ts',
    '#drivers': './services/envsvc/src/index.ts',
    '#tests/*': './tests/*.ts',
  };
  const { code, report, said } = await checked(t, 'check-layers', {
    'package.json': JSON.stringify({ imports }),
    'packages/common/src/late.ts': "\nconst late = await import('../../../services/data/src/server.ts');",
    'services/release/src/a.ts': "import x from '../../../packages/contracts/a.ts';\nimport fs from 'node:fs';",
    'services/market/src/a.ts': "import x from '../../../connectors/pump/a.ts'; // from '../../../apps/web/a.ts'",
    'apps/web/pages/a.ts': "import x from '../../../packages/kit/a.ts';\nimport y from '#common';\nimport './b.ts';",
    'connectors/pump/a.ts': "import x from '#drivers';\nimport y from '#tests/support';",
    'scripts/a.ts': "import x from '../services/data/src/a.ts';",
    'services/data/node_modules/a.js': "import x from '../../../apps/web/a.ts';",
    'README.md': "from '../apps/web'",
  });
  assert.equal(code, 1);
  const found = report.violations.map(({ file, line, spec, rule }: Record<string, string>) => [file, line, spec, rule]);
  // Sorting takes the order of the scan out of the comparison.
  assert.deepEqual(found.sort(), [
    ['apps/web/pages/a.ts', 1, '../../../packages/kit/a.ts', 'apps 不得依赖 packages'],
    ['connectors/pump/a.ts', 1, '#drivers', 'connectors 不得依赖 services'],
    ['packages/common/src/late.ts', 2, '../../../services/data/src/server.ts', 'packages 不得依赖 services'],
    ['services/market/src/a.ts', 1, '../../../apps/web/a.ts', 'services 不得依赖 apps'],
    ['services/market/src/a.ts', 1, '../../../connectors/pump/a.ts', 'services 不得依赖 connectors'],
  ]);
  // Six files are the TypeScript sources above; package.json, README.md and the file under
  // node_modules stay out.
  assert.deepEqual([report.files, report.edges, report.exemptEdges], [6, 8, 1]);
  assert.match(
    said,
    /^扫描 6 个文件，8 条[\s\S]*❌ connectors 不得依赖 services {2}—— 1 处\n[\s\S]*合计 5 处违规。\n$/,
  );
  // A source without imports passes, unlike a folder without sources, which the next test expects
  // to fail.
  assert.equal((await checked(t, 'check-layers', { 'apps/web/a.ts': '' })).code, 0);
});

test('a check of a folder without sources fails, whether it is there or not', async (t) => {
  const empty = tempDir(t);
  for (const check of ['check-layers', 'check-embed'])
    for (const root of [empty, path.join(empty, 'gone')]) {
      const script = path.join(import.meta.dirname, `${check}.ts`);
      const { code, stdout, stderr } = await runChild(process.execPath, [script, root, '--json']);
      // Code 2 with nothing on stdout keeps a failed scan apart from a report, so a mistyped
      // folder can't pass for one without violations.
      assert.deepEqual([code, stdout], [2, '']);
      assert.match(stderr, /^扫描失败：/);
    }
});

test('a page that uses more than a browser has is found, and mentions are none', async (t) => {
  const { code, report } = await checked(t, 'check-embed', {
    'apps/web/public/about.html': "<script>\n/* process.env\n */ process.exit(1)\n</script><p>window.tarnelloHost'</p>",
    'apps/web/pages/chat/main.ts': "import fs from 'node:fs';\nconst a = 'process.env'; // require('x')",
    'apps/web/pages/chat/turns/a.ts': "const p = require('path');\nversions.tarnelloHost;",
    'apps/web/pages/about/main.test.ts': 'process.env.HOME',
  });
  assert.equal(code, 1);
  const found = report.violations.map(({ file, line, rule }: Record<string, string>) => `${file}:${line} ${rule}`);
  // Not sorted, so the order of the findings is part of what is tested.
  assert.deepEqual(found, [
    'apps/web/public/about.html:3 runtime.process',
    'apps/web/public/about.html:4 host.global',
    'apps/web/pages/chat/main.ts:1 runtime.import',
    'apps/web/pages/chat/turns/a.ts:1 runtime.load',
    'apps/web/pages/chat/turns/a.ts:1 runtime.import',
  ]);
});

test('the chat’s script and the shared styles each read as one text, and the chat asks by the pages’ own calls alone', () => {
  const pages = path.join(codeRoot, 'apps/web/public');
  const chat = readChatSource(pages);
  assert.ok(chat.startsWith(fs.readFileSync(path.join(pages, '../pages/chat/main.ts'), 'utf8')));
  assert.doesNotMatch(chat, /\bnew (XMLHttpRequest|WebSocket|EventSource)\(/);
  const styles = readUiPolish(pages);
  const tokens = fs.readFileSync(path.join(pages, UI_POLISH_PARTS[0]!), 'utf8');
  assert.ok(styles.startsWith(tokens));
  const rest = UI_POLISH_PARTS.slice(1).map((name) => fs.readFileSync(path.join(pages, name), 'utf8'));
  // Equal lengths show that nothing is put between the parts or left out. The order after the
  // first part is not pinned by this.
  assert.equal(styles.length, tokens.length + rest.join('').length);
});
