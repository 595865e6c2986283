/*
 * Checks how the data key gets from the environment, the profile or the market into the
 * environments of the gateway and the page server. `startWith` prepares a folder, a market server
 * and a signed-in profile, then goes through a start in its real order: read the settings, claim
 * the key, build both environments. These steps share `process.env`, so each test sets the
 * variables it depends on first.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { activeServiceProfile, resetServicesConfig, saveServiceProfile, writeMarketSessionDoc } from '#profile';
import { startUpstream } from '#tests/doubles/upstream';
import { setEnv, tempDir } from '#tests/support';
import { claimBaseKey } from './data-key.ts';
import { gatewayEnvironment, pagesEnvironment } from './environments.ts';
import { DATA_SETTINGS, readSettings } from './settings.ts';

const ROUTE = '/market/api/v1/data/base-key';

/** Starts as a user does who has signed in at a market; gives what gateway and page server learn of the data service. */
async function startWith(t: TestContext, env: Record<string, string>, profile = {}, answer = {}) {
  const folder = tempDir(t);
  const names = [
    ...DATA_SETTINGS,
    'CENTER_BASE',
    'MARKET_BASE',
    'DAVUDOV_SERVICES_FILE',
    'DAVUDOV_MARKET_SESSION_FILE',
  ];
  // Names that a case leaves out are passed as undefined, so that a variable of the machine
  // running the tests can't decide whether the market is asked.
  setEnv(t, Object.fromEntries(names.map((name) => [name, env[name]])));
  setEnv(t, { DAVUDOV_USERDATA: path.join(folder, 'user'), DAVUDOV_INSTALL_DIR: path.join(folder, 'install') });
  resetServicesConfig();
  t.after(resetServicesConfig);
  const market = await startUpstream(t, { [`GET ${ROUTE}`]: answer });
  // The spread is shallow and comes last: a case with a `center` of its own replaces the market's
  // address, as the one with the empty base does.
  saveServiceProfile({ name: 'site-a', profile: { center: { base: market.url }, ...profile } });
  writeMarketSessionDoc({ user: { email: 'li@example.org' }, token: 'market-token', at: Date.now() });
  // Has to come before the claim, which writes the key into `process.env`. Read afterwards,
  // `dataSettings` would hold the claimed key and hand it to the page server.
  const settings = readSettings();
  const logged: string[] = [];
  await claimBaseKey((...words) => logged.push(words.join(' ')));
  const known = (all: NodeJS.ProcessEnv) => DATA_SETTINGS.map((name) => all[name]);
  const [gateway, pages] = [gatewayEnvironment(settings), pagesEnvironment(settings)];
  return { market, settings, logged, gateway, pages: known(pages), data: known(gateway) };
}

test('a signed-in user gets the key of the project, which holds as long as the project does', async (t) => {
  const answer = { body: { ok: true, key: 'qzkey_a', environmentId: 'site-a-env' } };
  const { market, logged, data, pages } = await startWith(t, { DATA_BASE: 'http://data.example/' }, {}, answer);
  assert.equal(market.requests[0]?.headers['x-davudov-token'], 'market-token');
  // The values follow the order of `DATA_SETTINGS`. The operator's address ends in a slash; the
  // gateway gets it without one, because `publish` writes the configured base over both names.
  assert.deepEqual(data, ['qzkey_a', 'qzkey_a', 'http://data.example', 'http://data.example']);
  // The page server reads the profile by itself: what it is told here would outlast a switch to another project.
  assert.deepEqual(pages, [undefined, undefined, 'http://data.example/', undefined]);
  const { profile } = activeServiceProfile();
  assert.deepEqual(
    [profile.environmentId, profile.data.apiKey, profile.center.base],
    ['site-a-env', 'qzkey_a', market.url],
  );
  assert.deepEqual(logged, ['已领取环境开发 KEY（只读，已落盘）']);
});

test('the market is asked only when no key is known, and its refusal ends nothing', async (t) => {
  const profile = { data: { base: 'http://data.example', apiKey: 'mine' } };
  // `asked` counts the requests that reached the market, and `key` is expected under both names.
  // The first four cases stop before asking: a key is known, or there is no market address. The
  // last two ask once and still end without a key.
  const cases: [env: Record<string, string>, profile: object, answer: object, asked: number, key?: string][] = [
    [{ DATA_API_KEY: 'set' }, profile, {}, 0, 'set'],
    [{ DATA_APIKEY: 'set' }, {}, {}, 0, 'set'],
    [{}, profile, {}, 0, 'mine'],
    [{}, { center: { base: '' } }, {}, 0],
    [{}, {}, { status: 401, body: { error: 'unauthorized' } }, 1],
    [{}, {}, { body: 'no JSON' }, 1],
  ];
  for (const [env, stored, answer, asked, key] of cases) {
    const { market, data } = await startWith(t, env, stored, answer);
    assert.deepEqual([market.requests.length, data[0], data[1]], [asked, key, key], JSON.stringify([env, stored]));
  }
});

test('the gateway knows its port, the pages’ port, this program and what it may do', async (t) => {
  // Set before `startWith`, which reads the settings. With `CAP_PERMISSION` unset the gateway
  // falls back to `full`, and the blanks around `a.pem` show that the path is trimmed.
  setEnv(t, {
    DAVUDOV_MOCK_PORT: '1',
    DAVUDOV_WEB_PORT: '2',
    CAP_PERMISSION: undefined,
    APP_UPDATE_TRUST_PUB: ' a.pem ',
  });
  const { gateway, settings } = await startWith(t, {});
  const { MOCK_PORT, WEB_PORT, DAVUDOV_MOCK, CAP_PERMISSION, CAP_PERMISSION_TRUSTED, APP_UPDATE_TRUST_PUB } = gateway;
  assert.deepEqual([MOCK_PORT, WEB_PORT, DAVUDOV_MOCK], ['1', '2', 'http://127.0.0.1:1']);
  assert.deepEqual([CAP_PERMISSION, CAP_PERMISSION_TRUSTED, APP_UPDATE_TRUST_PUB], ['full', '1', 'a.pem']);
  // 24 random bytes written as hex make 48 digits.
  assert.match(settings.localToken, /^[\da-f]{48}$/);
  assert.equal(gateway.DAVUDOV_LOCAL_TOKEN, settings.localToken);
});

test('a working copy has a user of its own', (t) => {
  setEnv(t, { DAVUDOV_DEV: '1', DAVUDOV_USERDATA: undefined, DAVUDOV_INSTALL_DIR: '/copy' });
  const folder = path.resolve('/copy/var/dev-userdata');
  // `readSettings` also writes the folder into `DAVUDOV_USERDATA`, but only where that is empty;
  // hence it is unset above.
  assert.deepEqual([readSettings().userDataDir, process.env.DAVUDOV_USERDATA], [folder, folder]);
});
