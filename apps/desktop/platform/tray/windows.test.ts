/*
 * Puts a script named `powershell` first in the `PATH`, so that the tray starts the fixture, and
 * compares the lines it receives with the callbacks that follow. A flash makes the fixture exit,
 * which leads first to a restart and then to the loss.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { notOnWindows, setEnv, tempDir, until } from '#tests/support';
import { openWindowsTray } from './windows.ts';

test('the icon on Windows comes back once with all it showed, and is then given up', notOnWindows, async (t) => {
  const folder = tempDir(t);
  const log = path.join(folder, 'log');
  const shell = path.join(import.meta.dirname, 'powershell.fixture.ts');
  fs.writeFileSync(path.join(folder, 'powershell'), `#!/bin/sh\nexec '${process.execPath}' '${shell}'\n`, {
    mode: 0o755,
  });
  setEnv(t, { PATH: `${folder}${path.delimiter}${process.env.PATH}`, TRAY_LOG: log });
  const happened: string[] = [];
  const note = (what: string) => () => void happened.push(what);
  const tray = await openWindowsTray({ icon: '', title: '', onClick: note('click'), onLost: note('lost') });
  t.after(tray.end);
  // Each line ends with a line break, so n lines split into n + 1 parts.
  const toldAll = (lines: number) =>
    until(`${lines} lines`, () => fs.existsSync(log) && fs.readFileSync(log, 'utf8').split('\n').length > lines);

  tray.setToolTip('水泵');
  tray.setMenu([{ label: '打开', click: note('open') }, 'separator', { label: '退出', click: note('quit') }]);
  tray.notify({ title: 'Tarnello', text: '完成', onClick: note('notice') });
  await until('the answers', () => happened.length === 2);
  // The fixture chooses the last entry, index 2 with the separator counted. `splice` empties the
  // list, so a later `quit` must be a new one.
  assert.deepEqual(happened.splice(0), ['quit', 'notice']);
  const told = fs.readFileSync(log, 'utf8');
  assert.match(told, /^[\x20-\x7e\n]+$/, 'in letters that every code page has');
  assert.deepEqual(JSON.parse(told.split('\n')[1]!), { menu: [{ label: '打开' }, {}, { label: '退出' }] });

  tray.flash!(1, true);
  await toldAll(5);
  // Tip, menu, message and flash were the first four lines; the fifth tells the new process tip
  // and menu together.
  const again = JSON.parse(fs.readFileSync(log, 'utf8').split('\n')[4]!);
  assert.deepEqual([again.tip, again.menu.length], ['水泵', 3]);
  await until('the answer', () => happened.includes('quit'));
  tray.flash!(1, true);
  await until('the end', () => happened.includes('lost'));
});
