/*
 * Drives the built-in ability settings through a gateway, once with the repository's own agent as
 * the runtime and once with a runtime that doesn't exist. The first test follows the patch file
 * from defaults through a save and a hand edit to a reset; the second breaks one storage step
 * after another and checks what survives.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot } from '#common';
import { DEFAULTS } from '#runtime';
import { startGateway } from '#tests/gateway';

/**
 * The timeout differs although the terminal is off, to show that values of a disabled ability are
 * kept.
 */
const OFF = {
  subagent: { enabled: false },
  web: { enabled: false },
  terminal: { enabled: false, timeoutSec: 90 },
  goal: { enabled: false },
  schedule: { enabled: false },
};

test('abilities are set for the agent runtime that is installed', async (t) => {
  const gateway = await startGateway(t, { DAVUDOV_DSH_BIN: path.join(codeRoot, 'apps/agent/main.mjs') });
  const file = path.join(gateway.install, 'dsh-home', 'builtin.patch.yml');
  const first = (await gateway.get('/builtin-plugins')).body.data;
  assert.deepEqual(first.config, DEFAULTS);
  // A patch file that isn't written yet counts as in sync too, and the expected text is then shown
  // in its place.
  assert.deepEqual([first.effective.inSync, first.effective.patch === first.effective.expected], [true, true]);
  // `at` is set aside so that the rest can be compared exactly.
  const { at: _, ...engine } = first.engine;
  assert.deepEqual(engine, { goal: true, schedule: false, checked: true, version: '', reason: '' });
  assert.deepEqual(
    first.notices.map(({ field }: { field: string }) => field),
    ['schedule', 'web'],
  );

  const saved = await gateway.send('PUT', '/builtin-plugins', OFF);
  assert.equal(saved.status, 200);
  assert.equal(saved.body.data.config.terminal.timeoutSec, 90);
  assert.deepEqual(saved.body.data.notices, [], 'what is off need not work');
  const patch = fs.readFileSync(file, 'utf8');
  // Collects the ids whose very next line is `disabled`, in the order of the file.
  assert.deepEqual(
    [...patch.matchAll(/^- id: (.+)\n {2}disabled/gm)].map(([, id]) => id),
    ['tool-web', 'tool-bash', 'tool-pwsh', 'tool-goal', 'command-goal', 'goal-round-driver'],
  );
  // An edit by hand must show: `patch` is what lies on disk, `expected` what the settings would
  // produce.
  fs.appendFileSync(file, '# by hand\n');
  const { effective } = (await gateway.get('/builtin-plugins')).body.data;
  assert.deepEqual([effective.inSync, effective.patch, effective.expected], [false, `${patch}# by hand\n`, patch]);

  assert.deepEqual((await gateway.send('POST', '/builtin-plugins/reset')).body.data.config, DEFAULTS);
  // `force` has the runtime asked again instead of answering from the cache.
  const forced = (await gateway.get('/builtin-plugins/engine?force=1')).body.data.engine;
  assert.deepEqual([forced.checked, forced.goalVerified, forced.fromCache], [true, true, false]);
});

test('settings that cannot hold or cannot be kept are refused with the reason', async (t) => {
  const gateway = await startGateway(t, { DAVUDOV_DSH_BIN: '/no/such/runtime' });
  const store = path.join(gateway.install, 'var', 'builtin-plugins.json');
  const save = (body: unknown) => gateway.send('PUT', '/builtin-plugins', body);
  // Two faults at once: both are listed in `errors`, and the first gives the message.
  const bad = await save({ subagent: { maxDepth: 9 }, schedule: { timezone: 'Europe/Berlin' } });
  assert.deepEqual(
    [bad.status, bad.body.code, bad.body.reason, bad.body.message, bad.body.errors.length],
    [400, 4400, 'bad_config', '最大层级需在 1–5 之间', 2],
  );
  // The refusal carries a usable proposal, with 9 brought down to the limit of 5, but nothing has
  // been stored.
  assert.equal(bad.body.data.config.subagent.maxDepth, 5);
  assert.ok(!fs.existsSync(store));

  // A folder with something in it where the patch file belongs makes the second write fail after
  // the first has succeeded.
  fs.mkdirSync(path.join(gateway.install, 'dsh-home', 'builtin.patch.yml', 'in-the-way'), { recursive: true });
  const half = await save({ goal: { maxRounds: 3 } });
  assert.deepEqual([half.status, half.body.code, half.body.reason], [500, 4500, 'patch_write_failed']);
  assert.equal(half.body.data.config.goal.maxRounds, 3);
  // The settings outlive the failed patch: a fresh read still gives 3 rounds.
  const kept = (await gateway.get('/builtin-plugins')).body.data;
  assert.deepEqual([kept.config.goal.maxRounds, kept.engine.checked], [3, false]);
  assert.equal(kept.notices.length, 1, 'nothing is known of a runtime that cannot be asked');

  fs.rmSync(path.dirname(store), { recursive: true });
  // With a file in place of the folder, the settings themselves can't be written, so this time the
  // first write fails.
  fs.writeFileSync(path.dirname(store), 'a file where the folder should be');
  const failed = await gateway.send('POST', '/builtin-plugins/reset');
  assert.deepEqual([failed.status, failed.body.reason], [500, 'write_failed']);
  assert.match(failed.body.message, /^恢复默认失败：/);
});
