/*
 * Exercises the package through its public index: which value wins among variables, stored
 * profiles and defaults, and how files of an older install are taken over. Each test starts with
 * `ownFolders`, which gives it separate user and install folders. Since the configuration is
 * cached, a test that changes a variable afterwards has to reset it before reading again.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { isPrivate, setEnv, tempDir } from '#tests/support';
import * as services from './index.ts';

/**
 * Values set on the developer's machine would win over the stored profiles that the tests write.
 */
const VARIABLES = [
  'DATA_BASE',
  'DATA_APIKEY',
  'DATA_API_KEY',
  'DATA_ADMIN_TOKEN',
  'CENTER_BASE',
  'ENV_BASE',
  'ENV_TOKEN',
  'DAVUDOV_ENV_ID',
  'DAVUDOV_SYSTEM_KEY_ID',
  'DAVUDOV_SERVICES_FILE',
  'DAVUDOV_MARKET_SESSION_FILE',
];

/**
 * Resets the cached configuration once the folders are set, and again after the test, so that
 * neither an earlier nor a later test shares it.
 */
function ownFolders(t: TestContext) {
  const folder = tempDir(t);
  const [user, install] = [path.join(folder, 'user'), path.join(folder, 'install')];
  setEnv(t, Object.fromEntries(VARIABLES.map((name) => [name, undefined])));
  setEnv(t, { DAVUDOV_USERDATA: user, DAVUDOV_INSTALL_DIR: install });
  services.resetServicesConfig();
  t.after(services.resetServicesConfig);
  return { user, install };
}

function write(file: string, value: unknown) {
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, JSON.stringify(value));
}

test('a client without a services file shows itself as not configured', (t) => {
  ownFolders(t);
  // Nothing is stored, so the view makes up its one profile from the configuration in force, named
  // after the default environment.
  const view = services.servicesPublicView();
  assert.equal(view.configured, false);
  assert.equal(view.activeProfile, 'dev-cloud-gz');
  assert.deepEqual(
    view.profiles.map(({ name, active }) => ({ name, active })),
    [{ name: 'dev-cloud-gz', active: true }],
  );
});

test('the first save carries the profile of an older install over and leaves its file alone', (t) => {
  const { user, install } = ownFolders(t);
  const old = path.join(install, 'config/services.json');
  // The older form, with a single profile at the top level; its `environmentId` becomes the
  // profile's name.
  write(old, { environmentId: 'line-2', data: { base: 'http://data/', apiKey: 'k-secret' } });
  const before = fs.readFileSync(old, 'utf8');
  // The save reads the old file, adds `line-3` and writes both to the user's folder. `activate:
  // false` leaves `line-2` active.
  const view = services.saveServiceProfile({
    name: 'line-3',
    profile: { data: { base: 'http://three' } },
    activate: false,
  });
  assert.deepEqual(
    view.profiles.map((profile) => [profile.name, profile.active]),
    [
      ['line-2', true],
      ['line-3', false],
    ],
  );
  // The view tells only whether a key is there, not the key itself.
  assert.equal(JSON.stringify(view).includes('k-secret'), false);
  assert.equal(fs.readFileSync(old, 'utf8'), before);
  assert.ok(isPrivate(path.join(user, 'config/services.json')));
  // The slash at the end is gone because the configuration in force strips it.
  assert.deepEqual(services.servicesConfig().data, { base: 'http://data', apiKey: 'k-secret', adminToken: '' });
});

test('environment variables win over the active profile, also when they are empty', (t) => {
  ownFolders(t);
  services.saveServiceProfile({ name: 'a', profile: { systemKeyId: 'k_1', data: { base: 'http://a' } } });
  // An empty `DATA_BASE` overrides the stored address and leaves the client unconfigured. An empty
  // `DAVUDOV_ENV_ID` is passed over, so the environment is still `a`, which the save took from the
  // profile's name.
  setEnv(t, { DATA_BASE: '', DAVUDOV_ENV_ID: '', DAVUDOV_SYSTEM_KEY_ID: 'k_2', CENTER_BASE: 'http://m//' });
  services.resetServicesConfig();
  const config = services.servicesConfig();
  assert.deepEqual(
    [config.configured, config.environmentId, config.systemKeyId, config.systemKeySource, config.center.base],
    [false, 'a', 'k_2', 'env', 'http://m'],
  );
});

test('the data key is known by two names', (t) => {
  ownFolders(t);
  services.saveServiceProfile({ name: 'a', profile: { data: { base: 'http://a', apiKey: 'stored' } } });
  // Each row holds `DATA_APIKEY`, `DATA_API_KEY` and the key expected. The first name wins as soon
  // as it is set, even to nothing; the second counts only when it isn't empty.
  const cases: [string | undefined, string | undefined, string][] = [
    [undefined, undefined, 'stored'],
    [undefined, '', 'stored'],
    [undefined, 'second', 'second'],
    ['first', 'second', 'first'],
    ['', 'second', ''],
  ];
  for (const [DATA_APIKEY, DATA_API_KEY, key] of cases) {
    setEnv(t, { DATA_APIKEY, DATA_API_KEY });
    services.resetServicesConfig();
    assert.equal(services.servicesConfig().data.apiKey, key);
  }
});

test('the market that people sign in to serves for everything, unless another one is named', (t) => {
  ownFolders(t);
  setEnv(t, { MARKET_BASE: 'http://sign-in/', CENTER_BASE: undefined });
  // Resets before each read, since a changed variable alone doesn't renew the cached
  // configuration.
  const center = () => {
    services.resetServicesConfig();
    return services.servicesConfig().center.base;
  };
  assert.equal(center(), 'http://sign-in');
  services.saveServiceProfile({ name: 'a', profile: { center: { base: 'http://project' } } });
  assert.equal(center(), 'http://project');
  setEnv(t, { CENTER_BASE: '' });
  assert.equal(center(), '', 'an empty variable says that there is none');
});

test('profiles are kept, cleared, switched and deleted by name', (t) => {
  ownFolders(t);
  services.saveServiceProfile({ name: 'a', profile: { systemKeyId: 'k_1' } });
  services.saveServiceProfile({ name: 'b', profile: {} });
  // `systemKeyId` is left out here, which keeps the stored `k_1`; the blank one given below clears
  // it.
  services.saveServiceProfile({ name: 'a', profile: {}, activate: false });
  assert.equal(services.normalizeServicesDoc().profiles.a?.systemKeyId, 'k_1');
  services.saveServiceProfile({ name: 'a', profile: { systemKeyId: ' ' }, activate: false });
  assert.equal(services.normalizeServicesDoc().profiles.a?.systemKeyId, '');
  assert.equal(services.normalizeServicesDoc().active, 'b');
  // Every object inherits `toString`, so a plain property lookup would wrongly find a profile.
  assert.deepEqual(services.switchServiceProfile('toString'), { ok: false, reason: 'profile_not_found' });
  // The name is trimmed before the lookup. `b` was active, so `a`, the first one left, takes over.
  assert.equal(services.deleteServiceProfile(' b ').ok, true);
  assert.equal(services.servicesConfig().profile, 'a');
  // Deleting the last profile stores an empty set, which reads back under the default
  // environment's name.
  services.deleteServiceProfile('a');
  assert.equal(services.servicesConfig().profile, 'dev-cloud-gz');
});

test('a market session of an older install moves to the user', (t) => {
  const { user, install } = ownFolders(t);
  assert.equal(services.readMarketSessionDoc(), null);
  // Written after the first read, so this read is the one that finds the old file and copies it to
  // the user's folder.
  write(path.join(install, 'var/market-session.json'), { token: 't', at: 1 });
  assert.deepEqual(services.readMarketSessionDoc(), { token: 't', at: 1 });
  assert.equal(services.marketSessionFile(), path.join(user, 'state/market-session.json'));
  // Signing out stores an empty object instead of deleting the file. Were the file gone, the next
  // read would bring back the old session from the install folder.
  services.writeMarketSessionDoc();
  assert.deepEqual(services.readMarketSessionDoc(), {});
});
