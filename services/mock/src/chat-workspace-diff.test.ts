/*
 * Runs snapshots and the watcher on real temporary folders, with limits set so low or so high that
 * the outcome does not depend on the speed of the machine.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { tempDir } from '#tests/support';
import { createWorkspaceWatcher, snapshotWorkspace } from './chat-workspace-diff.ts';

test('a snapshot holds the files of a workspace, but no links and no excluded folders', async (t) => {
  const workspace = tempDir(t);
  // `docs/var.md` stays because only whole folder names are excluded, not files that begin like
  // one.
  for (const name of [
    'a.md',
    'docs/var.md',
    'Node_Modules/x.md',
    'docs/DIST/x.md',
    'uploads/x.png',
    'apps/a/.revisions/1/x.md',
  ]) {
    fs.mkdirSync(path.dirname(path.join(workspace, name)), { recursive: true });
    fs.writeFileSync(path.join(workspace, name), name);
  }
  fs.symlinkSync('a.md', path.join(workspace, 'link.md'));
  fs.symlinkSync('docs', path.join(workspace, 'linked'));
  const found = await snapshotWorkspace({ workspace });
  assert.deepEqual([...found.entries.keys()], ['a.md', 'docs/var.md']);
  assert.equal(found.entries.get('a.md')!.size, 4);
});

test('an old file that the first snapshot had no room for is no result of the turn', async (t) => {
  const workspace = tempDir(t);
  const place = (name: string) => path.join(workspace, name);
  const names = ['1.md', '2.md', '3.md', '4.md'];
  for (const name of names) {
    fs.writeFileSync(place(name), name);
    // Sets the files back to 2001, long before the watcher starts, so that only a later write
    // makes one look new.
    fs.utimesSync(place(name), 1e9, 1e9);
  }
  const watcher = createWorkspaceWatcher({ workspace, maxEntries: 2, budgetMs: 600_000 });
  const before = await watcher.start();
  const missed = names.filter((name) => !before.entries.has(name));
  // The second snapshot also stops at two files. Removing the two known ones makes room for both
  // missed ones, of which only the rewritten one may be reported.
  for (const name of before.entries.keys()) fs.rmSync(place(name));
  fs.writeFileSync(place(missed[0]!), 'changed');
  const { candidates, warnings } = await watcher.stop();
  assert.deepEqual(
    candidates.map(({ relPath }) => relPath),
    [missed[0]],
  );
  assert.deepEqual(warnings, ['轮首工作区快照未完整（超时或超条目），本轮兜底可能不全']);
});

test('a snapshot of a workspace without end stops in time', async (t) => {
  const workspace = tempDir(t);
  for (let i = 0; i < 200; i++) fs.writeFileSync(path.join(workspace, `${i}.md`), '');
  // The clock is read at each 64th entry only, so even a budget that is already spent lets 63
  // files in.
  const { entries, timedOut } = await snapshotWorkspace({ workspace, budgetMs: -1 });
  assert.ok(timedOut && entries.size < 64);
});
