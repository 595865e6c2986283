import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot, runChild } from '#common';
import { tempDir } from '#tests/support';

/** Stands for npm: it deletes all packages, as `npm ci` does, and puts new ones in their place unless it breaks off. */
const NPM = `
import fs from 'node:fs';
const { OFFLINE, STORE, NODE_PLACE } = process.env;
fs.rmSync('node_modules', { recursive: true, force: true });
if (OFFLINE) process.exit(1);
fs.cpSync(STORE, NODE_PLACE, { recursive: true });`;

test('packages are replaced by the very Node that lies among them, also after an attempt that broke off', async (t) => {
  const folder = tempDir(t);
  const root = path.join(folder, 'client');
  const write = (name: string, text: string) => {
    fs.mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
    fs.writeFileSync(path.join(root, name), text);
  };
  for (const name of ['scripts/run.mjs', 'scripts/launch/packages.mjs', 'packages/common/src/network.mjs'])
    write(name, fs.readFileSync(path.join(codeRoot, name), 'utf8'));
  write('scripts/hello.mjs', 'console.log(process.execPath)');
  write('npm.mjs', NPM);
  const store = path.join(folder, 'store', path.basename(process.execPath));
  fs.mkdirSync(path.dirname(store));
  fs.copyFileSync(process.execPath, store);
  const name = path.relative(path.join(codeRoot, 'node_modules'), process.execPath);
  const own = path.join(root, 'node_modules', name);

  const start = async (node: string, lock: string, env = {}) => {
    write('package-lock.json', lock);
    const names = {
      npm_execpath: path.join(root, 'npm.mjs'),
      STORE: path.dirname(store),
      NODE_PLACE: path.dirname(own),
    };
    const options = { cwd: root, env: { ...process.env, ...names, TMPDIR: folder, ...env } };
    const { code, stdout } = await runChild(node, ['scripts/run.mjs', 'scripts/hello.mjs'], options);
    return [code, stdout.trim().split(/\r?\n/).at(-1)];
  };
  fs.mkdirSync(path.join(root, 'node_modules'));
  assert.deepEqual(await start(process.execPath, 'first'), [0, own]);
  assert.deepEqual(await start(own, 'first'), [0, own]);
  assert.deepEqual(await start(own, 'second'), [0, own]);
  assert.deepEqual(await start(own, 'third', { OFFLINE: '1' }), [1, 'Installing the packages…']);
  assert.deepEqual(await start(process.execPath, 'second'), [0, own], 'what broke off is no installation');
});
