/*
 * Guards the structure of the program: who may import whom, between packages and within the larger
 * services, and what the code of the pages may touch. The import rules are checked on the source
 * text with `MODULE`, the rule for the pages by running the TypeScript compiler. Faults are
 * gathered in a list and compared with an empty one, so a failure names all of them at once.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot, runChild } from '#common';
import { checkEmbed } from '../scripts/check-embed.ts';
import { checkLayers } from '../scripts/check-layers.ts';
import { tempDir } from './support.ts';

/**
 * Finds names in single quotes after `from` or `import`, type imports included. A dynamic
 * `import('…')` has a bracket in between and isn't seen.
 */
const MODULE = /(?:from|import) '([^']+)'/g;
/**
 * Names with these beginnings pass without an entry of their own in `imports` of `package.json`.
 */
const FACES = ['#common/', '#contracts/', '#kit/', '#tests/'];

/** The package or service that a file belongs to, such as `packages/audit`. */
const homeOf = (file: string) => file.split('/').slice(0, 2).join('/');

test('no layer imports from a higher one, and no page uses what only a desktop program or a server has', () => {
  assert.deepEqual(checkLayers(codeRoot).violations, []);
  assert.deepEqual(checkEmbed(codeRoot).violations, []);
});

test('apps, services and packages import each other only through a package’s face', () => {
  const { imports } = JSON.parse(fs.readFileSync(path.join(codeRoot, 'package.json'), 'utf8'));
  const faults: string[] = [];
  for (const file of fs.globSync('{packages,services,apps,plugins,connectors}/**/*.ts', { cwd: codeRoot })) {
    // Tests and fixtures may import freely, so they are left out.
    if (file.includes('node_modules') || /\.(test|fixture)\.ts$/.test(file)) continue;
    for (const [, name] of fs.readFileSync(path.join(codeRoot, file), 'utf8').matchAll(MODULE)) {
      const isPath = name!.startsWith('.');
      // A path is resolved from the folder of its file: `../../common/x.ts` in
      // `packages/audit/src/a.ts` becomes `packages/common/x.ts`. Its home `packages/common`
      // differs from `packages/audit`, which is a fault.
      const target = isPath ? path.join(path.dirname(file), name!) : String(imports[name!] ?? '').slice(2);
      const home = homeOf(target);
      const outside = isPath && home !== homeOf(file);
      const deep = name!.startsWith('#') && !imports[name!] && !FACES.some((face) => name!.startsWith(face));
      // What begins with `#tests/` counts as a face above but is still refused here, since only
      // code that isn't a test gets this far.
      if (outside || deep || name!.startsWith('#tests/')) faults.push(`${file} imports ${name}`);
    }
  }
  assert.deepEqual(faults, []);
});

/**
 * The folders of larger programs, the lowest first: each imports from itself and from those before it. A face stands
 * beside the folder that it speaks for.
 */
const ORDERS: Record<string, string[][]> = {
  'apps/web/pages/chat': [
    ['records.ts'],
    ['chat-api.ts', 'chat-notify.ts', 'chat-state.ts'],
    ['controls'],
    ['messages'],
    ['trace'],
    ['plan'],
    ['queue'],
    ['composer'],
    ['modes'],
    ['history'],
    ['turns'],
    ['chat-schedule.ts', 'goal'],
    ['dock'],
    ['screen'],
    ['main.ts'],
  ],
  'services/data/src': [
    ['settings.ts', 'entrance.ts'],
    ['keys.ts', 'requests-store.ts', 'exports.ts', 'time-limit.ts', 'data-token.ts', 'identity.ts'],
    ['real'],
    ['connectors'],
    ['catalog'],
    ['access-log.ts', 'requests.ts'],
    ['parts.ts'],
    ['approvals.ts'],
    ['routes'],
    ['service.ts'],
    ['server.ts'],
  ],
  'services/envsvc/src': [
    ['store'],
    ['settings.ts'],
    ['unpack', 'artifact-unpack.ts'],
    ['adapters'],
    ['hosts'],
    ['alerts'],
    ['parts.ts'],
    ['lifecycle'],
    ['release'],
    ['metrics', 'resume.ts'],
    ['routes'],
    ['entrance.ts'],
    ['service.ts'],
    ['server.ts'],
  ],
  'services/market/src': [
    ['settings.ts'],
    ['audit.ts'],
    ['environment-service'],
    ['people', 'users.ts', 'devs.ts', 'envpass.ts'],
    ['apps', 'store.ts', 'catalog.ts', 'listings.ts', 'review.ts', 'sign.ts', 'zip.ts', 'zip-write.ts'],
    ['data', 'appkeys.ts', 'app-key-requests.ts'],
    ['environments', 'envscope.ts'],
    ['admin'],
    ['center'],
    ['parts.ts'],
    ['entrance.ts'],
    ['routes'],
    ['service.ts'],
    ['server.ts'],
  ],
};

test('inside a larger program, too, imports go one way', () => {
  const faults: string[] = [];
  for (const [program, order] of Object.entries(ORDERS)) {
    const root = path.join(codeRoot, program);
    // The height is the place of the file's first path segment in the order, or -1 if it has none.
    // In the data service `routes/a.ts` stands at 8 and `service.ts` at 9.
    const heightOf = (file: string) => order.findIndex((names) => names.includes(file.split(path.sep)[0]!));
    for (const file of fs.globSync('**/*.ts', { cwd: root })) {
      if (/\.(test|fixture)\.ts$/.test(file)) continue;
      // A new file or folder at the top of a program must be entered in `ORDERS`, or the test
      // fails.
      if (heightOf(file) < 0) faults.push(`${program}/${file} has no place in the order`);
      for (const [, name] of fs.readFileSync(path.join(root, file), 'utf8').matchAll(MODULE)) {
        // Equal heights pass, so members of one group may import each other. A path that leaves
        // the program gets -1 and is never upward; the test before this one judges it.
        const isUpward = name!.startsWith('.') && heightOf(path.join(path.dirname(file), name!)) > heightOf(file);
        if (isUpward) faults.push(`${program}/${file} imports ${name}`);
      }
    }
  }
  assert.deepEqual(faults, []);
});

test('the types of the pages know only what a browser has, and no desktop program but through its bridge', async (t) => {
  // Each entry takes one line of the page and must cause an error there.
  const refused = [
    "import 'node:fs';",
    "import 'desktop-host';",
    "require('path');",
    'process.env.HOME;',
    "Buffer.from('');",
    'window.desktopHost;',
    'hostMessages.send();',
  ];
  // The first is known through the bridge; the second only mentions a forbidden name in a string
  // and a comment.
  const allowed = ['window.davudovShell;', "'process.env'; // process.env"];
  const folder = tempDir(t);
  const bridge = path.join(codeRoot, 'apps/web/pages/client/page.ts');
  const lines = [`import '${bridge}';`, ...refused, ...allowed];
  fs.writeFileSync(path.join(folder, 'page.ts'), lines.join('\n'));
  // Takes over the compiler settings of the real pages but checks this page instead of theirs.
  const settings = { extends: path.join(codeRoot, 'apps/web/tsconfig.json'), include: ['page.ts'], exclude: [] };
  fs.writeFileSync(path.join(folder, 'tsconfig.json'), JSON.stringify(settings));
  const compiler = path.join(codeRoot, 'node_modules/.bin/tsc');
  // The compiler is expected to find errors, so its output is what counts. Without `--pretty
  // false` the places wouldn't have the form `page.ts(2,` that is searched for below.
  const { stdout } = await runChild(compiler, ['-p', folder, '--pretty', 'false']);
  const faults = [...stdout.matchAll(/page\.ts\((\d+),/g)].map(([, line]) => Number(line));
  // One line can cause several errors, hence the set. The full output serves as the message of a
  // failure.
  assert.deepEqual(
    [...new Set(faults)],
    refused.map((_, index) => index + 2),
    stdout,
  );
});
