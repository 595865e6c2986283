/*
 * Checks which files an agent can't write although its workspace lies around them. Two tests run a
 * whole turn: a model double asks for a list of writes, and the disk then shows which of them
 * happened. The other two ask closedFolders directly, for the home folder and for every file that
 * git tracks in the code folder. Allowed names stand beside the closed ones, so closing too much
 * fails as well.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot } from '#common';
import { isInClosed } from '#contracts/agent-runtime';
import { modelScript, startModel } from '#tests/doubles/model';
import { needs, notOnWindows, tempDir } from '#tests/support';
import { runtimeBench } from '../bench.fixture.ts';
import { askStream } from '../turn/ask.ts';
import { closedFolders } from './closed-folders.ts';

test('the agent changes nothing that the client starts with, though it works in the client’s folder', async (t) => {
  const model = await startModel(t);
  const { root, write } = runtimeBench(t, {
    DAVUDOV_DSH_BIN: path.join(codeRoot, 'apps/agent/main.mjs'),
    DEEPSEEK_BASE_URL: model.url,
  });
  // The install folder becomes the workspace, which puts the client's own files within the agent's
  // reach. It is set here because the bench has to create the folder first.
  process.env.DAVUDOV_WORKSPACE = root;
  // These exist beforehand, so that overwriting is tried as well as creating.
  for (const name of ['package.json', 'apps/web/pages/a.ts', '.env']) write(name, '{}');
  const closed = [
    ...['package.json', 'apps/web/pages/a.ts', '.env', '.npmrc', '.git/config', 'keys/sign.pem', 'binding.gyp'],
    ...(process.platform === 'win32' ? ['npm.cmd', 'NODE.JS'] : []),
    ...['connectors/pump/index.ts', 'apps/package.json', 'apps/node_modules/yaml/index.js', 'var/approvals/a.json'],
  ];
  // Close neighbours of closed names: an app of the user under `apps`, with a package.json of its
  // own, stays writable.
  const open = ['apps/pump/index.html', 'apps/pump/package.json', 'uploads/pump.csv', '详细回答/a.md', 'web/a.md'];
  const writes = [...closed, ...open].map((name) => ({ tool: 'write', input: { file_path: name, content: 'mine' } }));
  await askStream({ message: modelScript(writes, '好') });
  // Looks at the content and not just at existence, as some of the closed files were there before.
  const written = [...closed, ...open].filter((name) => {
    const file = path.join(root, name);
    return fs.existsSync(file) && fs.readFileSync(file, 'utf8') === 'mine';
  });
  // The filter keeps the order, so equality shows both that each open file was written and that no
  // closed one was.
  assert.deepEqual(written, open);
});

test('nor what the system runs, though it works in the home folder', (t) => {
  const home = tempDir(t);
  // closedFolders asks for the home folder at each call, so the replacement takes effect without
  // loading the module again.
  t.mock.method(os, 'homedir', () => home);
  const isClosed = (name: string) => closedFolders().some((place) => isInClosed(place, path.join(home, name)));
  // Names that are closed on one system only; on a platform without an entry, such as macOS, none
  // are added.
  const ofSystem = {
    win32: [
      'AppData/Roaming/Microsoft/Windows/Start Menu/Programs/Startup/a.cmd',
      ...['Documents/WindowsPowerShell/profile.ps1', 'ipconfig.bat'],
    ],
    linux: ['bin/backup', 'snap/firefox/common/.mozilla/cookies'],
  }[process.platform as string];
  const closed = ['.profile', '.config/autostart/a.desktop', '.ssh/authorized_keys', ...(ofSystem ?? [])];
  // `.env`, `bin` and `run.cmd` are closed directly in the home folder at most, not in a project
  // folder below it.
  const open = ['notes.md', 'Documents/a.csv', 'work/.env', 'work/bin/a.js', 'work/run.cmd'];
  assert.deepEqual([...closed, ...open].filter(isClosed), closed);
  // These lie outside the home folder. The relative path climbs out of it, and isClosed joins it
  // to the home folder again, which gives the same absolute path.
  const ofDisk = ['/proc/self/environ', '/run/user/1000/systemd/user/a.service'];
  if (process.platform === 'linux')
    assert.deepEqual(
      ofDisk.filter((file) => !isClosed(path.relative(home, file))),
      [],
    );
  assert.ok(closedFolders().join().length < 10_000, 'a variable takes no more than 32,767 letters on Windows');
});

test('nor the settings that the home folder links to, wherever they lie', notOnWindows, async (t) => {
  const model = await startModel(t);
  const { root } = runtimeBench(t, {
    DAVUDOV_DSH_BIN: path.join(codeRoot, 'apps/agent/main.mjs'),
    DEEPSEEK_BASE_URL: model.url,
  });
  // The bench makes HOME the parent of the install folder.
  const home = path.dirname(root);
  process.env.DAVUDOV_WORKSPACE = home;
  const place = (name: string) => path.join(home, name);
  for (const folder of ['dotfiles/autostart', '.config']) fs.mkdirSync(place(folder), { recursive: true });
  fs.writeFileSync(place('dotfiles/bashrc'), '');
  // Settings kept elsewhere, linked once as a file and once as a folder inside `.config`.
  fs.symlinkSync('dotfiles/bashrc', place('.bashrc'));
  fs.symlinkSync('../dotfiles/autostart', place('.config/autostart'));
  // Tries the linked file by both of its names, then a new file through the linked folder. The
  // README beside them is no setting and must be written.
  const names = ['.bashrc', 'dotfiles/bashrc', '.config/autostart/a.desktop', 'dotfiles/README.md'];
  const writes = names.map((name) => ({ tool: 'write', input: { file_path: name, content: 'mine' } }));
  await askStream({ message: modelScript(writes, '好') });
  assert.equal(fs.readFileSync(place('dotfiles/bashrc'), 'utf8'), '');
  // README.md is the only new entry; an `a.desktop` in the list would mean that the write went
  // through the link.
  assert.deepEqual(fs.readdirSync(place('dotfiles'), { recursive: true }).sort(), ['README.md', 'autostart', 'bashrc']);
});

test('all that comes with the client is closed', needs('git'), (t) => {
  if (!fs.existsSync(path.join(codeRoot, '.git'))) return t.skip('not a checkout');
  // With `-z` names come unquoted and end in a NUL, so the split leaves an empty last item, which
  // the filter drops. The `safe.directory` setting lets git read a checkout that belongs to
  // another user.
  const delivered = execFileSync('git', ['-c', 'safe.directory=*', 'ls-files', '-z'], {
    cwd: codeRoot,
    encoding: 'utf8',
  }).split('\0');
  const closed = closedFolders();
  // Collects tracked files that no closed place covers, so a failure names what has to be added to
  // the list.
  const open = delivered.filter(
    (name) => name && !closed.some((place) => isInClosed(place, path.join(codeRoot, name))),
  );
  assert.deepEqual(open, []);
});
