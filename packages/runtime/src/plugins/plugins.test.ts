/*
 * Runs the plugin code on real folders below a root that `runtimeBench` gives to each test. A test
 * lays out manifests and settings there, loads them with `loadPlugins` and hands the records on to
 * the enabling, selecting, viewing or mounting functions. The expected values pin reason strings,
 * orders and fallbacks, so a changed word in an error code fails here.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { parse } from 'yaml';
import { codeRoot, readJson, readLines } from '#common';
import { runtimeBench } from '../bench.fixture.ts';
import { enabledSourceOf, resolveEnabled, userEnabledFile, writeEnabled } from './enabled.ts';
import { loadPlugins } from './library.ts';
import { assemblePatches } from './mount.ts';
import { selectPlugins } from './select.ts';
import { pluginDetail, pluginStatus, pluginSummary } from './views.ts';

test('the shipped manifests are in order, and all plugins take part', (t) => {
  const { root, write } = runtimeBench(t);
  fs.cpSync(path.join(codeRoot, 'plugins'), path.join(root, 'plugins'), { recursive: true });
  const shipped = ['app-tools', 'ask-user', 'device-read', 'device-write', 'reply-modes'];
  // `loadPlugins` checks just that an entry exists, so an empty file is enough to keep
  // `mcp_entry_missing` away.
  for (const id of shipped) write(`plugins/${id}/mcp/server`, '');
  const { plugins, errors } = loadPlugins({ root });
  assert.deepEqual(errors, []);
  // Tools and modes are counted together: the 3 belongs to `app-tools`, the last 4 to
  // `reply-modes`. The order is that of the ids.
  assert.deepEqual(
    plugins.map(({ id, tools, modes }) => [id, tools.length + modes.length]),
    [3, 1, 4, 1, 4].map((provided, i) => [shipped[i], provided]),
  );
  // Five active plugins also mean that no two of them offer a tool of the same name, as the later
  // one would be disabled.
  assert.equal(selectPlugins({ root, plugins }).active.length, 5);
});

test('a plugin with a faulty manifest is reported, and the others load', (t) => {
  const { root, write, addPlugin } = runtimeBench(t);
  addPlugin('good');
  // The folder is called `other-id` but the manifest says `good`; the two must be equal.
  addPlugin('other-id', { id: 'good' });
  addPlugin('no-entry', { runtime: { mcp: 'mcp/none' } });
  addPlugin('odd-entry', { runtime: { mcp: 5 } });
  // A path that leaves the plugin's folder is reported like a missing entry, with the path as the
  // manifest gives it.
  addPlugin('outside', { runtime: { mcp: '../good/mcp/server' } });
  write('plugins/damaged/manifest.json', '{');
  // The empty version is listed beside the absent fields, because the check is for a truthy value.
  write('plugins/empty/manifest.json', { id: 'empty', version: '' });
  // A folder without a manifest is neither a plugin nor an error.
  write('plugins/.staging/x', '');
  const { plugins, errors } = loadPlugins({ root });
  assert.deepEqual(
    plugins.map(({ id }) => id),
    ['good'],
  );
  // Keyed by id, so the order in which the folders were read doesn't matter.
  assert.deepEqual(Object.fromEntries(errors.map(({ id, reason }) => [id, reason])), {
    damaged: 'manifest_not_json',
    empty: 'manifest_missing:version,kind,title',
    'no-entry': 'mcp_entry_missing:mcp/none',
    'odd-entry': 'mcp_entry_missing:5',
    'other-id': 'manifest_id_mismatch:good',
    outside: 'mcp_entry_missing:../good/mcp/server',
  });
});

test('an account has its own plugins once it chose some, else those of everybody', (t) => {
  const { root, write, addPlugin } = runtimeBench(t);
  for (const id of ['a1', 'b1']) addPlugin(id);
  addPlugin('c1', { default: false });
  const { plugins } = loadPlugins({ root });
  const enabled = (accountId?: string) => [...resolveEnabled({ root, plugins, accountId })];
  const change = (id: string, on: unknown, accountId = '', scope = '') =>
    writeEnabled({ root, id, enabled: on, actor: 'me', accountId, scope });

  assert.deepEqual(enabled(), ['a1', 'b1']);
  // The list has its own order, and `note` and `account` are there to see what a later write keeps
  // and drops.
  write('config/plugins.json', { note: 'kept', account: 'x', enabled: ['b1', 'a1'] });
  // The first change copies the global list and adds to it: b1, a1, then c1. The other account
  // still follows the global one.
  assert.deepEqual(change('c1', true, '张三'), { ok: true, enabled: true, audit: true, scope: 'user' });
  assert.deepEqual(
    [enabled('张三'), enabled('李四')],
    [
      ['b1', 'a1', 'c1'],
      ['b1', 'a1'],
    ],
  );
  assert.equal(enabledSourceOf({ root, plugins, accountId: '张三' }).map.get('a1'), 'user');

  assert.equal(change('b1', false).ok, true);
  // Without an account the global list changes. The unknown `note` survives; `account` becomes
  // undefined and so vanishes from the JSON.
  assert.deepEqual(readJson(path.join(root, 'config/plugins.json'), null), { note: 'kept', enabled: ['a1'] });
  // With the scope `global` no account file is needed, so an id of 129 characters does no harm
  // here. The global list is now empty.
  assert.deepEqual(change('a1', false, 'x'.repeat(129), 'global').ok, true);
  const file = userEnabledFile(root, '李四');
  fs.mkdirSync(path.dirname(file), { recursive: true });
  // Stands for two accounts whose hashes meet: the file names another account, so its c1 must not
  // count. The empty global list applies, and being a list it doesn't fall back to the manifests.
  fs.writeFileSync(file, JSON.stringify({ account: 'somebody else', enabled: ['c1'] }));
  assert.deepEqual(enabled('李四'), []);

  const refusals: [ReturnType<typeof change>, string][] = [
    [change('../a1', true), 'bad_plugin_id'],
    [change('none', true), 'plugin_not_found'],
    [change('a1', 'yes'), 'bad_body'],
    [change('a1', true, 'x'.repeat(129)), 'bad_account'],
  ];
  for (const [result, error] of refusals) assert.deepEqual(result, { ok: false, error });
  const audit = readLines(path.join(root, 'var/plugins/audit.jsonl'));
  // Three lines for three successful changes; the refusals above left none.
  assert.deepEqual(
    audit.map(({ action, id, source, account }) => [action, id, source, account]),
    [
      ['enable', 'c1', 'api:user', '张三'],
      ['disable', 'b1', 'api:global', undefined],
      ['disable', 'a1', 'api:global', undefined],
    ],
  );
});

test('of two plugins with the same tool the first keeps it, and a session switches tools only', (t) => {
  const { root, addPlugin } = runtimeBench(t);
  addPlugin('a1', { provides: { tools: ['read'] } });
  addPlugin('b1', { provides: { tools: ['write', 'read'] } });
  addPlugin('modes', { provides: { modes: ['brief'] }, runtime: {} });
  const conflict = { id: 'b1', reason: 'tool_conflict:read:a1' };
  // b1 loses its free tool `write` as well, since a conflict disables the whole plugin.
  assert.deepEqual(pluginStatus({ root }), { total: 3, active: ['a1', 'modes'], disabled: [conflict] });
  // With a1 off, nobody holds `read` before b1. `modes` joins unasked because it has no tools.
  assert.deepEqual(pluginStatus({ root, enabled: ['b1'] }).active, ['b1', 'modes']);

  const { plugins } = loadPlugins({ root });
  const [, second] = pluginSummary({ plugins, ...selectPlugins({ root, plugins }) });
  assert.deepEqual([second!.enabled, second!.reason, second!.source], [false, conflict.reason, 'default']);
  const detail = pluginDetail({ root, id: 'modes' });
  assert.deepEqual([detail?.enabled, detail?.detail.persona], [true, null]);
  assert.equal(pluginDetail({ root, id: 'none' }), null);
});

test('a tool server gets exactly the values of its turn', (t) => {
  const { root, addPlugin } = runtimeBench(t);
  addPlugin('a1', { provides: { tools: ['read'] }, runtime: { mcp: 'mcp/server', timeoutMs: -1 } });
  addPlugin('modes', { runtime: {} });
  // Pasted in raw, the quote and the line break would end the value and begin a row of their own.
  const appId = 'x"\n- id: evil\u2028\\';
  const ctx = {
    appId,
    sessionId: '',
    jobId: 'job',
    dataKey: '',
    permission: '',
    nodeBin: 'C:\\node.exe',
    mockBase: '',
  };
  // `modes` has no tool server and therefore gets no row.
  const [patch, ...others] = assemblePatches({ plugins: loadPlugins({ root }).plugins, ctx });
  assert.deepEqual(others, []);
  // Empty values without a default, here the session id and the data key, are left out of `env`;
  // the timeout of -1 gives way to 30 seconds.
  const config = {
    serverName: 'davudov-a1',
    transport: 'stdio',
    command: 'C:/node.exe',
    args: [path.join(root, 'plugins/a1/mcp/server').replaceAll(path.sep, '/')],
    env: {
      DAVUDOV_MOCK: 'http://127.0.0.1:18080',
      DAVUDOV_APP: appId,
      DAVUDOV_PERMISSION: 'standard',
      DAVUDOV_JOB_ID: 'job',
    },
    toolCallTimeoutMs: 30_000,
  };
  assert.deepEqual(parse(patch!.content), [
    { insert: [{ id: 'mcp-a1', name: '@vererivi-ru/der-mcp-client', config }] },
  ]);
});
