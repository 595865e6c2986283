import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot, isInside } from '#common';
import { modelScript, startModel } from '#tests/doubles/model';
import { needs, tempDir } from '#tests/support';
import { runtimeBench } from '../bench.fixture.ts';
import { askStream } from '../turn/ask.ts';
import { closedFolders } from './closed-folders.ts';

test('the agent changes nothing that the client starts with, though it works in the client’s folder', async (t) => {
  const model = await startModel(t);
  const { root, write } = runtimeBench(t, {
    DAVUDOV_DSH_BIN: path.join(codeRoot, 'apps/agent/main.mjs'),
    DEEPSEEK_BASE_URL: model.url,
  });
  process.env.DAVUDOV_WORKSPACE = root;
  for (const name of ['package.json', 'apps/web/pages/a.ts', '.env']) write(name, '{}');
  const closed = [
    ...['package.json', 'apps/web/pages/a.ts', '.env', '.npmrc', '.git/config', 'keys/sign.pem', 'binding.gyp'],
    ...['npm.cmd', 'node.js'],
    ...['connectors/pump/index.ts', 'apps/package.json', 'apps/node_modules/yaml/index.js', 'var/approvals/a.json'],
  ];
  const open = ['apps/pump/index.html', 'apps/pump/package.json', 'uploads/pump.csv', '详细回答/a.md', 'web/a.md'];
  const writes = [...closed, ...open].map((name) => ({ tool: 'write', input: { file_path: name, content: 'mine' } }));
  await askStream({ message: modelScript(writes, '好') });
  const written = [...closed, ...open].filter((name) => {
    const file = path.join(root, name);
    return fs.existsSync(file) && fs.readFileSync(file, 'utf8') === 'mine';
  });
  assert.deepEqual(written, open);
});

test('nor what runs when the user signs in, though it works in the home folder', (t) => {
  const home = tempDir(t);
  fs.mkdirSync(path.join(home, '.mozilla'));
  t.mock.method(os, 'homedir', () => home);
  const isClosed = (name: string) => closedFolders().some((place) => isInside(place, path.join(home, name)));
  const closed = [
    ...['.profile', '.bash_aliases', '.config/autostart/a.desktop', '.ssh/authorized_keys', '.mozilla/cookies'],
    'AppData/Roaming/Microsoft/Windows/Start Menu/Programs/Startup/a.cmd',
  ];
  assert.deepEqual([...closed, 'notes.md', 'work/a.csv'].filter(isClosed), closed);
});

test('all that comes with the client is closed', needs('git'), (t) => {
  if (!fs.existsSync(path.join(codeRoot, '.git'))) return t.skip('not a checkout');
  const delivered = execFileSync('git', ['-c', 'safe.directory=*', 'ls-files', '-z'], {
    cwd: codeRoot,
    encoding: 'utf8',
  }).split('\0');
  const closed = closedFolders();
  const open = delivered.filter((name) => name && !closed.some((place) => isInside(place, path.join(codeRoot, name))));
  assert.deepEqual(open, []);
});
