/*
 * Tests the manifest rules at three levels. The validators are called directly with good and bad
 * ids, versions and manifests. Then the patterns and error codes in `contracts.json` are compared
 * with the exported constants. Last, the check script runs as a child process, and two started
 * services must report the same contracts version as the code.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot, runChild } from '#common';
import {
  APP_ID_RE,
  ARTIFACT_ERROR_CODES,
  CONTRACTS_VERSION,
  isValidAppId,
  isValidVersion,
  type ManifestKind,
  VERSION_RE,
  validateManifest,
} from '#contracts/manifest';
import { type ServiceName, startService } from '#tests/service';
import { freePort } from '#tests/support';

const web = {
  appId: 'pump-card',
  version: '1.0.0',
  name: '泵卡片',
  type: 'web',
  entry: 'index.html',
  requestedCapabilities: [],
};
const connector = { connectorId: 'conn-a', version: '1.0.0', name: '连接器', type: 'web' };

test('ids and versions', () => {
  // The longest accepted id has 39 characters, one `a` and 38 times `b`; the refused one below has
  // 40. At the short end `a1` passes and `a` does not.
  for (const id of ['pump-card', 'a1', `a${'b'.repeat(38)}`]) assert.ok(isValidAppId(id), id);
  for (const id of ['Pump_Card', '_x', 'a', '1a', `a${'b'.repeat(39)}`, 'ab\n', undefined]) {
    assert.ok(!isValidAppId(id), String(id));
  }
  for (const version of ['1.0.0', '1.2.3-dev.1', '1.0.0+meta', '1.2.3.4']) assert.ok(isValidVersion(version), version);
  for (const version of ['1.0', 'v1', '1.0.0-', '1.0.0/../x', null]) assert.ok(!isValidVersion(version), `${version}`);
});

test('a manifest is judged by its kind and type', () => {
  // The error codes are compared in order, so a reordering of the checks in `validateManifest`
  // fails here too. Without a fourth element the kind is `app`.
  const cases: [string, unknown, string[], ManifestKind?][] = [
    ['web app', web, []],
    ['type left out', { ...web, type: undefined }, []],
    ['web app without entry', { ...web, entry: '' }, ['manifest_missing_entry']],
    ['template without entry', { ...web, entry: undefined }, [], 'template'],
    ['back end without health address', { ...web, type: 'cs', entry: '' }, ['manifest_cs_missing_backend_health']],
    ['android without entry', { ...web, type: 'android', entry: undefined }, []],
    ['unknown type', { ...web, type: 'ios' }, ['manifest_bad_type']],
    ['scopes as text', { ...web, requestedScopes: 'all' }, ['manifest_bad_scopes']],
    ['scopes as a list', { ...web, requestedScopes: [{ system: 'BAS' }] }, []],
    ['connector', connector, [], 'connector'],
    ['no object', null, ['manifest_not_object']],
    ['a list', [], ['manifest_not_object']],
    [
      'everything wrong',
      { requestedScopes: 1 },
      [
        'manifest_appId_mismatch',
        'manifest_version_mismatch',
        'manifest_missing_name',
        'manifest_missing_entry',
        'manifest_bad_capabilities',
        'manifest_bad_scopes',
      ],
    ],
  ];
  for (const [name, manifest, expected, kind = 'app'] of cases) {
    // The id has to equal the one in the manifest, and a connector carries its own under
    // `connectorId`.
    const id = kind === 'connector' ? 'conn-a' : 'pump-card';
    assert.deepEqual(validateManifest(manifest, id, '1.0.0', kind), expected, name);
  }
});

test('the ledger of contracts states the rules that the code enforces', () => {
  const file = path.join(import.meta.dirname, '..', 'contracts.json');
  // Entries are taken by position, the second and the fifth, so inserting or moving a contract in
  // the ledger breaks this test.
  const [, identity, , , runtime] = JSON.parse(readFileSync(file, 'utf8')).contracts;
  assert.deepEqual(identity.rules, { appId: APP_ID_RE.source, version: VERSION_RE.source });
  assert.deepEqual(runtime.errorCodes, [ARTIFACT_ERROR_CODES.CS_BACKEND_MISSING]);
});

test('ledger, code and services agree', async () => {
  const script = path.join(codeRoot, 'scripts/contracts-check.ts');
  // The parent's environment is copied because `env` would otherwise replace it whole.
  const env = { ...process.env, CONTRACTS_TEST_PORT: String(await freePort()) };
  const { code, stdout } = await runChild(process.execPath, [script], { env, timeoutMs: 300_000 });
  // The summary must be the last line of output and the count is exact: a check added to or
  // removed from the script changes the 25. Matched before the exit code, so that a failure shows
  // what was printed.
  assert.match(stdout, /\n结果：25 通过 \/ 0 失败\n$/);
  assert.equal(code, 0);
});

test('environment service and market tell by which contracts they judge packages', async (t) => {
  const services: [ServiceName, string][] = [
    ['envsvc', '/env/health'],
    ['market', '/market/api/v1/health'],
  ];
  for (const [name, health] of services) {
    const { body } = await (await startService(t, name)).get(health);
    // One expression serves both reply shapes: the version stands at the top of the body, or else
    // within `data`.
    assert.equal(body.contractsVersion ?? body.data.contractsVersion, CONTRACTS_VERSION, name);
  }
});
