/*
 * Builds a small copy of the project in a temporary folder and starts its run script there again
 * and again, with a few lines of code in place of npm. Each start finds on disk what the one
 * before it left, so the order of the starts is part of the test. Exit code and last printed line
 * tell whether packages were installed, kept or refused, and which Node ran in the end.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot, runChild } from '#common';
import { tempDir } from '#tests/support';

/** Stands for npm, which puts the packages into the folder in which it is started, unless it breaks off. */
const NPM = `
import { spawnSync } from 'node:child_process';
import fs from 'node:fs';
const { BREAKS, STORE, NODE_PLACE } = process.env;
fs.mkdirSync('node_modules/half', { recursive: true });
if (BREAKS === 'offline') process.exit(1);
if (BREAKS === 'killed') process.kill(process.ppid, 'SIGKILL');
else fs.cpSync(STORE, 'node_modules/' + NODE_PLACE, { recursive: true });`;

test('packages are replaced by the very Node that lies among them, and only by whole ones', async (t) => {
  const folder = tempDir(t);
  const root = path.join(folder, '客户端 1');
  const write = (name: string, text: string) => {
    fs.mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
    fs.writeFileSync(path.join(root, name), text);
  };
  // `packages.mjs` takes the project's root from its own place, so this copy works on the
  // temporary `node_modules` and leaves the real one alone.
  for (const name of ['scripts/run.mjs', 'scripts/launch/packages.mjs', 'packages/common/src/network.mjs'])
    write(name, fs.readFileSync(path.join(codeRoot, name), 'utf8'));
  write('scripts/hello.mjs', 'console.log(process.execPath)');
  write('npm.mjs', NPM);
  const store = path.join(folder, 'store', path.basename(process.execPath));
  fs.mkdirSync(path.dirname(store));
  fs.copyFileSync(process.execPath, store);
  // Presumes that the tests run on the project's own Node. The result, such as
  // `node-linux-x64/bin/node`, must be the path that `packages.mjs` looks for, or no installation
  // would count as whole.
  const name = path.relative(path.join(codeRoot, 'node_modules'), process.execPath);
  const modules = path.join(root, 'node_modules');
  const own = path.join(modules, name);

  const names = {
    npm_execpath: path.join(root, 'npm.mjs'),
    STORE: path.dirname(store),
    NODE_PLACE: path.dirname(name),
  };
  // The lock needs no real content, because only its hash is compared with the mark of the last
  // installation.
  const start = async (node: string, lock: string, BREAKS = '') => {
    write('package-lock.json', lock);
    const options = { cwd: root, env: { ...process.env, ...names, BREAKS } };
    const { code, stdout } = await runChild(node, ['scripts/run.mjs', 'scripts/hello.mjs'], options);
    return [code, stdout.trim().split(/\r?\n/).at(-1)];
  };
  fs.mkdirSync(modules); // what somebody else began
  assert.deepEqual(await start(process.execPath, 'first', 'offline'), [1, 'Installing the packages…']);
  assert.deepEqual(await start(process.execPath, 'first'), [0, own]);
  // The mark fits the lock, so npm isn't started at all; otherwise `offline` would make this fail.
  assert.deepEqual(await start(own, 'first', 'offline'), [0, own]);
  assert.deepEqual(await start(own, 'second'), [0, own]);
  // Both break off before the old folder is moved, so the mark of `second` is still there when
  // that lock returns.
  for (const breaks of ['offline', 'killed']) {
    const [code, said] = await start(own, 'third', breaks);
    assert.ok(code !== 0 && said === 'Installing the packages…', breaks);
    assert.deepEqual(await start(own, 'second', 'offline'), [0, own], `${breaks}: what was there goes on`);
  }
  // A folder that begins with the number of an ended process counts as left over, and may be used
  // again.
  const ended = spawnSync(process.execPath, ['--version']).pid;
  const aside = path.join(root, 'node_modules.next', `${ended}-a`);
  fs.mkdirSync(aside, { recursive: true });
  // This is the state between the two moves of a replacement: the whole packages lie aside and
  // nothing is in their place. The next start must move them back without npm.
  fs.renameSync(modules, path.join(aside, 'node_modules'));
  assert.deepEqual(await start(process.execPath, 'second', 'offline'), [0, own], 'killed while it replaced them');
  assert.deepEqual(await start(process.execPath, 'second'), [0, own]);
  assert.ok(!fs.existsSync(path.dirname(aside)), 'nothing is left over');
});
