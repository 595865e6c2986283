import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot, isAlive, runChild } from '#common';
import { startProgram } from '#tests/service';
import { tempDir } from '#tests/support';

/**
 * Stands for npm: it deletes all packages, as `npm ci` does, and puts new ones in their place unless it breaks off. Told
 * to end, it goes on.
 */
const NPM = `
import fs from 'node:fs';
const { OFFLINE, SLOW, STORE, NODE_PLACE } = process.env;
fs.rmSync('node_modules', { recursive: true, force: true });
if (OFFLINE) process.exit(1);
process.on('SIGINT', () => {});
if (SLOW) await new Promise((resolve) => setTimeout(resolve, 60_000, console.log('npm is', process.pid)));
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

  const names = {
    npm_execpath: path.join(root, 'npm.mjs'),
    STORE: path.dirname(store),
    NODE_PLACE: path.dirname(own),
    TMPDIR: folder,
  };
  const start = async (node: string, lock: string, env = {}) => {
    write('package-lock.json', lock);
    const options = { cwd: root, env: { ...process.env, ...names, ...env } };
    const { code, stdout } = await runChild(node, ['scripts/run.mjs', 'scripts/hello.mjs'], options);
    return [code, stdout.trim().split(/\r?\n/).at(-1)];
  };
  fs.mkdirSync(path.join(root, 'node_modules'));
  assert.deepEqual(await start(process.execPath, 'first'), [0, own]);
  assert.deepEqual(await start(own, 'first'), [0, own]);
  assert.deepEqual(await start(own, 'second'), [0, own]);
  assert.deepEqual(await start(own, 'third', { OFFLINE: '1' }), [1, 'Installing the packages…']);
  assert.deepEqual(await start(process.execPath, 'second', { OFFLINE: '1' }), [0, own], 'what was there goes on');
  if (process.platform !== 'win32') {
    write('package-lock.json', 'third');
    const env = { ...process.env, ...names, SLOW: '1' };
    const launcher = startProgram(path.join(root, 'scripts/run.mjs'), env, root, ['scripts/hello.mjs']);
    t.after(launcher.kill);
    const [, npm] = await launcher.line(/^npm is (\d+)/);
    process.kill(-launcher.pid, 'SIGINT'); // as Ctrl+C does
    assert.equal(await launcher.exited, 1);
    assert.ok(!isAlive(Number(npm)), 'npm would work on among the packages of the next start');
    assert.deepEqual(await start(process.execPath, 'second', { OFFLINE: '1' }), [0, own]);
  }
  fs.rmSync(path.join(root, 'node_modules/.installed'));
  assert.deepEqual(await start(process.execPath, 'second', { OFFLINE: '1' }), [1, 'Installing the packages…']);
  assert.deepEqual(await start(process.execPath, 'second'), [0, own], 'what broke off is no installation');
});
