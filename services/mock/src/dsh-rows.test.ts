/*
 * Drives `ensureEngineRows` against a fake agent runtime, a script in a temporary install folder
 * that prints rows and marks its runs in a file. Answers are judged by what they say and by the
 * runs they cost: one run lists the rows and a second tries the goal patch, so a full probe costs
 * 2 and a cached answer 0. Within a test the order of steps matters, since each meets the record
 * that the former ones left.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { DEFAULTS } from '#runtime';
import { setEnv, tempDir } from '#tests/support';
import { ensureEngineRows, lackingAbilities, type ProbeRequest } from './dsh-rows.ts';

const GOALS_OFF = { ...DEFAULTS, goal: { enabled: false, maxRounds: 8 } };

/** An agent runtime that only prints its rows, and refuses the rows named in `refuses` when a patch has them. */
function installRuntime(t: TestContext, { rows, refuses = '' }: { rows: string[]; refuses?: string }) {
  const root = tempDir(t);
  const runs = path.join(root, 'runs');
  const manifest = path.join(root, 'dsh', 'package.json');
  const entry = path.join(root, 'dsh', 'bin', 'dsh.js');
  fs.mkdirSync(path.dirname(entry), { recursive: true });
  fs.writeFileSync(manifest, '{"version":"1.0","type":"commonjs"}');
  // The script echoes its patch because `tryGoal` accepts a run only if the output holds
  // `defaultMaxGoalRounds` with the configured number. Without a model key it prints `undefined`,
  // so no row would be found.
  fs.writeFileSync(
    entry,
    `const fs = require('node:fs');
    fs.appendFileSync(${JSON.stringify(runs)}, 'x');
    const at = process.argv.indexOf('--patch');
    const patch = at < 0 ? '' : fs.readFileSync(process.argv[at + 1], 'utf8');
    if (${JSON.stringify(refuses)} && patch.includes(${JSON.stringify(refuses)})) {
      console.error('no such row\\nat somewhere');
      process.exit(3);
    }
    console.log(process.env.DEEPSEEK_API_KEY && ${JSON.stringify(rows.map((id) => `  - id: ${id}`).join('\n'))} + '\\n' + patch);`,
  );
  setEnv(t, { DAVUDOV_INSTALL_DIR: root, DAVUDOV_DSH_BIN: undefined, DEEPSEEK_API_KEY: undefined });
  return {
    root,
    manifest,
    /** What an answer says, and how often the runtime was run for it. */
    async ask(request?: ProbeRequest) {
      // Emptied first, so that the length counts the runs of this request alone.
      fs.writeFileSync(runs, '');
      const { goal, schedule, checked, fromCache, reason } = await ensureEngineRows(request);
      return { goal, schedule, checked, fromCache, reason, runs: fs.readFileSync(runs, 'utf8').length };
    },
  };
}

const found = { goal: true, schedule: false, checked: true, fromCache: false, reason: '' };

test('the runtime is asked once, until it changes or somebody wants to know', async (t) => {
  const { root, manifest, ask } = installRuntime(t, { rows: ['goal', 'web'] });
  // Neither call finds a record at first, but they queue, and the second looks again when its turn
  // comes and reads what the first has written.
  const both = await Promise.all([ensureEngineRows(), ensureEngineRows()]);
  assert.deepEqual(
    both.map(({ fromCache }) => fromCache),
    [false, true],
  );
  assert.deepEqual(await ask(), { ...found, fromCache: true, runs: 0 });
  assert.deepEqual(await ask({ force: true }), { ...found, runs: 2 });
  fs.writeFileSync(manifest, '{"version":"1.1"}');
  assert.deepEqual(await ask(), { ...found, runs: 2 });
  // Abilities go by row id: the runtime lists `web`, but the ability `web` needs `tool-web`, so it
  // is lacking too.
  assert.deepEqual(lackingAbilities(), ['subagent', 'web', 'terminal']);

  const cache = path.join(root, 'var', 'dsh-capability.json');
  const record = JSON.parse(fs.readFileSync(cache, 'utf8'));
  assert.deepEqual([record.version, record.rows, record.goalVerified], ['1.1', { goal: true, schedule: false }, true]);
  // Version and stamp still match; only the age, 8 days against the 7 allowed, makes the record
  // stale.
  fs.writeFileSync(cache, JSON.stringify({ ...record, at: new Date(Date.now() - 8 * 86_400_000).toISOString() }));
  assert.equal((await ask()).runs, 2, 'a week is over');
  // The patch file that `tryGoal` writes into the same folder must be gone.
  assert.deepEqual(fs.readdirSync(path.join(root, 'var')), ['dsh-capability.json']);
});

test('a runtime without a manifest is known by its entry script', async (t) => {
  const { root, manifest, ask } = installRuntime(t, { rows: ['goal'] });
  fs.rmSync(manifest);
  const entry = path.join(root, 'dsh', 'bin', 'dsh.js');
  assert.equal((await ask()).runs, 2);
  assert.equal((await ask()).runs, 0);
  // Without a manifest the version is empty, and only the script's modification time can give a
  // change away.
  const later = new Date(Date.now() + 5000);
  fs.utimesSync(entry, later, later);
  assert.equal((await ask()).runs, 2);
});

test('goals that are switched on later are tried before a turn relies on them', async (t) => {
  const { ask } = installRuntime(t, { rows: ['goal', 'schedule'], refuses: 'defaultMaxGoalRounds' });
  const present = { ...found, schedule: true };
  assert.deepEqual(await ask({ config: GOALS_OFF }), { ...present, runs: 1 });
  assert.deepEqual(await ask({ config: GOALS_OFF }), { ...present, fromCache: true, runs: 0 });
  const reason = '带余额补丁组合失败(code=3)：no such row';
  // The record is current but has `goalVerified` false, so enabling goals forces a new probe. Its
  // second run exits with 3, and only the first line of the error output reaches the reason.
  assert.deepEqual(await ask({ config: DEFAULTS }), { ...present, goal: false, reason, runs: 2 });
  // The record now says `goal: false`, which leaves nothing to try, so the failure itself is
  // cached.
  assert.deepEqual(await ask({ config: DEFAULTS }), { ...present, goal: false, reason, fromCache: true, runs: 0 });
});

test('without an answer the usual rows are assumed, and the next request asks again', async (t) => {
  const { root, ask } = installRuntime(t, { rows: [], refuses: '' });
  const assumed = { ...found, checked: false };
  const entry = path.join(root, 'dsh', 'bin', 'dsh.js');
  fs.writeFileSync(entry, 'console.error("broken"); process.exit(2)');
  // An unchecked record never counts as fresh, so the second round fails anew instead of coming
  // from the cache. The count stays 0 because this script marks no runs.
  for (let n = 0; n < 2; n++) {
    assert.deepEqual(await ask(), { ...assumed, reason: 'dump-config 失败(code=2)：broken', runs: 0 });
  }
  fs.rmSync(entry);
  assert.deepEqual(await ask(), { ...assumed, reason: 'dump-config 失败(code=-1)：dsh_not_found', runs: 0 });
});

test("a runtime packed into a desktop application is run by that application's own program", async (t) => {
  const { root, ask } = installRuntime(t, { rows: [] });
  fs.rmSync(path.join(root, 'dsh'), { recursive: true });
  const application = path.join(root, 'local', 'Programs', 'DSH');
  fs.mkdirSync(path.join(application, 'resources'), { recursive: true });
  fs.writeFileSync(path.join(application, 'resources', 'app.asar'), 'packed');
  // It prints only when told to act as Node, so `checked` proves that the variable was set. Its
  // one id is a path, whose slashes the row pattern rejects, hence `goal` is false.
  fs.writeFileSync(
    path.join(application, 'DSH.exe'),
    '#!/bin/sh\n[ "$ELECTRON_RUN_AS_NODE" = 1 ] && echo "- id: $1"\n',
  );
  // `applicationOf` has to pass over this one, which could not run.
  fs.writeFileSync(path.join(application, 'Uninstall DSH.exe'), '');
  fs.chmodSync(path.join(application, 'DSH.exe'), 0o755);
  setEnv(t, { LOCALAPPDATA: path.join(root, 'local'), HOME: root });
  const rows = await ensureEngineRows();
  // No manifest can be read beneath the plain file `app.asar`, so the version is empty and the
  // stamp is the archive's own modification time.
  assert.deepEqual([rows.checked, rows.goal, rows.version], [true, false, '']);
  assert.match(rows.bin!, /app\.asar.bin.dsh\.js$/);
  assert.match(rows.stamp, /^\d+$/);
  assert.equal((await ask()).fromCache, true);
});
