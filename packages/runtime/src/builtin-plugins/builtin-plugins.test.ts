/*
 * Checks how settings of the built-in abilities get from loosely typed input to the patch for the
 * agent runtime. The first tests feed validation and the settings file with good, wrong and
 * damaged input, and compare the values taken as well as the errors or warnings. The later ones
 * parse the generated YAML and compare its rows, so comments in the patch don't count, and read
 * back stored probe records. Tests that touch files take their install folder from the bench, so
 * none relies on what another wrote.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { test } from 'node:test';
import { parse } from 'yaml';
import { runtimeBench } from '../bench.fixture.ts';
import { DEFAULT_ENGINE_ROWS, readEngineRows, writeEngineRows } from './agent-rows.ts';
import { buildBuiltinPatch, capabilityNotices } from './patch.ts';
import { configPath, DEFAULTS, readBuiltinConfig, validateBuiltinConfig, writeBuiltinConfig } from './settings.ts';

// A case holds group, field, input, the value that must come out and, where one is due, the
// message. An error doesn't rule out a taken value: 9 for a depth of 1–5 yields 5 and is still
// reported, while null yields the default without a word. `toString` is a name that every plain
// object inherits, and it must not pass as a provider.
test('a setting is taken, moved to the nearer bound, or left at its default', () => {
  const range = '最大层级需在 1–5 之间';
  const integer = '单条命令超时必须是整数';
  const zones = '时区只能选Asia/Shanghai / Asia/Hong_Kong / Asia/Taipei / Asia/Tokyo / UTC';
  const cases: [string, string, unknown, unknown, string?][] = [
    ['subagent', 'maxDepth', 9, 5, range],
    ['subagent', 'maxDepth', 0, 1, range],
    ['terminal', 'timeoutSec', ' 90 ', 90],
    ['terminal', 'timeoutSec', null, 60],
    ['terminal', 'timeoutSec', '', 60, integer],
    ['terminal', 'timeoutSec', 12.5, 60, integer],
    ['terminal', 'timeoutSec', true, 60, integer],
    ['schedule', 'timezone', ' UTC ', 'UTC'],
    ['schedule', 'timezone', 'Europe/Berlin', 'Asia/Shanghai', zones],
    ['web', 'provider', 'toString', 'messages', '网页搜索提供方只能选「DeepSeek Messages」或「DeepSeek Search API」'],
    ['goal', 'enabled', 1, true, '目标开关只能是开或关'],
  ];
  for (const [group, name, given, taken, message] of cases) {
    const { ok, config, errors } = validateBuiltinConfig({ [group]: { [name]: given } });
    assert.equal((config as unknown as Record<string, Record<string, unknown>>)[group]![name], taken);
    assert.deepEqual(errors, message ? [{ field: `${group}.${name}`, message }] : []);
    assert.equal(ok, !message);
  }
  // Input that is no object gives the full defaults and a single error for `config`, not one for
  // each group.
  for (const input of [null, [], 'x']) {
    const { config, errors } = validateBuiltinConfig(input);
    assert.deepEqual([config, errors.map(({ field }) => field)], [DEFAULTS, ['config']]);
  }
  assert.deepEqual(validateBuiltinConfig({ web: null }).errors, [{ field: 'web', message: '网页搜索设置格式不正确' }]);
});

test('a save replaces the settings whole, and a damaged file never stops a turn', (t) => {
  const { root, write } = runtimeBench(t);
  const warn = t.mock.method(console, 'warn', () => {});
  assert.deepEqual(readBuiltinConfig(root), DEFAULTS);
  writeBuiltinConfig(root, { goal: { maxRounds: 3 } });
  writeBuiltinConfig(root, { web: { enabled: false } });
  assert.deepEqual(readBuiltinConfig(root), { ...DEFAULTS, web: { enabled: false, provider: 'messages' } });
  assert.throws(() => writeBuiltinConfig(root, { goal: 1 }), /^BuiltinConfigError: 目标设置格式不正确$/);
  assert.equal(warn.mock.callCount(), 0);

  // 99 rounds is out of range and causes a warning, yet the valid 90 seconds beside it must
  // survive.
  write('var/builtin-plugins.json', { goal: { maxRounds: 99 }, terminal: { timeoutSec: 90 } });
  assert.deepEqual(readBuiltinConfig(root).terminal.timeoutSec, 90);
  fs.writeFileSync(configPath(root), '\uFEFF{"terminal":{"timeoutSec":60}}'); // as some editors save it
  assert.deepEqual(readBuiltinConfig(root).terminal.timeoutSec, 60);
  for (const damaged of ['{', '[]']) {
    fs.writeFileSync(configPath(root), damaged);
    assert.deepEqual(readBuiltinConfig(root), DEFAULTS);
  }
  // One warning for the 99 rounds and one for each of the two damaged texts; the file with the
  // byte order mark adds none.
  assert.equal(warn.mock.callCount(), 3);
});

test('the patch names only rows that the agent runtime has', () => {
  const always = [
    { id: 'subagent', config: { maxDepth: 1, maxActiveSubagents: 8 } },
    { id: 'web', config: { searchProvider: 'deepseek-official', fetchProvider: 'http' } },
    { id: 'bash-sandbox', config: { timeoutMs: 60_000 } },
    { id: 'pwsh-sandbox', config: { timeoutMs: 60_000 } },
  ];
  const off = (...ids: string[]) => ids.map((id) => ({ id, disabled: true }));
  // Without `has` the builder's default rows apply: goal yes, schedule no. An empty object means
  // that the runtime has neither.
  const rows = (config: unknown, has?: object) => parse(buildBuiltinPatch(config, has));
  assert.deepEqual(rows({}), [...always, { id: 'goal', config: { defaultMaxGoalRounds: 8 } }]);
  assert.deepEqual(rows({}, {}), always);

  const none = Object.fromEntries(Object.keys(DEFAULTS).map((group) => [group, { enabled: false }]));
  const [subagent, ...others] = always;
  // A subagent that is switched off keeps its row and gets depth 0, whatever depth was set; the
  // other groups are switched off by disabled rows.
  assert.deepEqual(rows({ ...none, subagent: { enabled: false, maxDepth: 3 } }, { goal: true, schedule: true }), [
    { ...subagent, config: { maxDepth: 0, maxActiveSubagents: 8 } },
    ...others,
    ...off('tool-web', 'tool-bash', 'tool-pwsh', 'tool-goal', 'command-goal', 'goal-round-driver'),
    ...off('schedule', 'tool-schedule'),
  ]);
  assert.deepEqual(rows({ web: { provider: 'searchApi' } }, {})[1].config, {
    searchProvider: 'deepseek-search-api',
    fetchProvider: 'deepseek-fetch-api',
  });
  const notices = (config: unknown, has?: object) => capabilityNotices(config, has).map(({ field }) => field);
  assert.deepEqual(notices({}), ['schedule']);
  assert.deepEqual(notices({ schedule: { enabled: false } }, {}), ['goal']);
});

test('what a probe found is kept; without one the shipped runtime is assumed', (t) => {
  const { root, write } = runtimeBench(t);
  const unknown = { ...DEFAULT_ENGINE_ROWS, checked: false, version: '', stamp: '', at: '', reason: '' };
  assert.deepEqual(readEngineRows(root), unknown);
  // A record without `rows` counts as no probe, so even its version is dropped.
  write('var/dsh-capability.json', { version: '1' });
  assert.deepEqual(readEngineRows(root), unknown);
  // Only a literal true counts for a row, so 'yes' reads as false; `ms` is stored but isn't part
  // of what is read back.
  writeEngineRows(root, { version: '1', checked: true, rows: { goal: 'yes', schedule: true }, ms: 5 });
  assert.deepEqual(readEngineRows(root), { ...unknown, goal: false, schedule: true, checked: true, version: '1' });
});
