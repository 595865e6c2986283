/*
 * Checks how the engine settings are worked out from environment variables, a JSON file in the
 * install folder and a built-in default. The first two tests call readEngineConfig directly, which
 * reads its sources anew on every call. The last one goes through the accessors, which share one
 * remembered configuration, so nothing in this process may call them before it has set its
 * variables.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { describeEngine, engineBase, engineHeaders } from '#protocol';
import { setEnv, tempDir } from '#tests/support';
import { readEngineConfig } from './engine.ts';

/**
 * Spread before a case's own values, so that settings of the machine running the tests don't
 * decide the outcome.
 */
const unset = {
  ENGINE_BASE: undefined,
  IOT_ENGINE_BASE: undefined,
  ENGINE_TOKEN: undefined,
  IOT_ENGINE_TOKEN: undefined,
  DAVUDOV_DEBUG_CONFIG: undefined,
};

test('the engine is named by the environment, then by the file, then by the default', (t) => {
  const folder = tempDir(t);
  const file = path.join(folder, 'config', 'engine.json');
  fs.mkdirSync(path.dirname(file));
  const standard = 'http://127.0.0.1:9012';
  // Name, file text (null for no file), environment, then the expected base, token and source. The
  // source follows the address, not the token: "both variables" takes t1 from the file and still
  // says env.
  const cases: [string, string | null, Record<string, string>, [string, string, string]][] = [
    ['nothing set', null, {}, [standard, '', 'default']],
    ['file with a mark', '\uFEFF{"base":" http://e/iot// "}', {}, ['http://e/iot', '', file]],
    ['token alone', '{"token":"t1","base":7}', {}, [standard, 't1', file]],
    ['damaged file', '{"base":', {}, [standard, '', 'default']],
    [
      'both variables',
      '{"base":"http://f","token":"t1"}',
      { ENGINE_BASE: 'http://a/', IOT_ENGINE_BASE: 'http://b' },
      ['http://a', 't1', 'env'],
    ],
    ['second choice', null, { IOT_ENGINE_BASE: 'http://b', IOT_ENGINE_TOKEN: 't2' }, ['http://b', 't2', 'env']],
  ];
  for (const [name, text, env, [base, token, source]] of cases) {
    setEnv(t, { ...unset, DAVUDOV_INSTALL_DIR: folder, ...env });
    // The rows share one path, so a row without text must not find its predecessor's file.
    fs.rmSync(file, { force: true });
    if (text !== null) fs.writeFileSync(file, text);
    const headers = token ? { 'X-DUV-Token': token } : {};
    assert.deepEqual(readEngineConfig(), { base, token, headers, source }, name);
  }
});

test('a damaged file is reported when asked for', (t) => {
  const folder = tempDir(t);
  setEnv(t, { ...unset, DAVUDOV_INSTALL_DIR: folder, DAVUDOV_DEBUG_CONFIG: '1' });
  const report = t.mock.method(console, 'error', () => {});
  readEngineConfig();
  const file = path.join(folder, 'config', 'engine.json');
  assert.ok(report.mock.calls[0]!.arguments[0].startsWith(`[engine-config] 读配置失败 ${file}: `));
});

test('the settings stay as they were at the first use, and diagnostics never show the token', (t) => {
  setEnv(t, { ...unset, ENGINE_BASE: 'http://first', ENGINE_TOKEN: 'secret' });
  assert.equal(engineBase(), 'http://first');
  // Comes too late to matter: the call above has already fixed the configuration.
  setEnv(t, { ENGINE_BASE: 'http://second' });
  assert.deepEqual(describeEngine(), { base: 'http://first', auth: 'token', source: 'env' });
  assert.deepEqual(engineHeaders(), { 'X-DUV-Token': 'secret' });
});
