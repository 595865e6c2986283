/*
 * Checks the shared and cached pass over the servers against a local HTTP server that counts its
 * requests, and the defaults and limits of the probe's settings.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { resetServicesConfig } from '#profile';
import { freePort, serve, setEnv, tempDir } from '#tests/support';
import { createServicesHealth } from './health.ts';
import { healthSettings } from './variables.ts';

test('servers are probed together, once for all who ask', async (t) => {
  let asked = 0;
  const base = await serve(t, (req, res) => {
    asked++;
    res.writeHead(req.url?.startsWith('/market') ? 503 : 404).end();
  });
  setEnv(t, {
    DAVUDOV_USERDATA: tempDir(t),
    DATA_BASE: base,
    CENTER_BASE: base,
    ENV_BASE: `http://127.0.0.1:${await freePort()}`,
  });
  resetServicesConfig();
  const { servicesHealthCached } = createServicesHealth({ timeoutMs: 60_000, slowMs: 60_000, cacheMs: 600_000 });
  const answers = await Promise.all(Array.from({ length: 10 }, servicesHealthCached));
  // Ten callers share one pass. Only data and market reach the counting server, since env points
  // at a free port where the connection is refused, so the count is 2 and not 20.
  assert.equal(asked, 2);
  assert.deepEqual(
    answers[9]!.services.map(({ name, ok, status, error }) => [name, ok, status, error]),
    [
      ['data', true, 404, null],
      ['market', false, 503, null],
      ['env', false, 0, 'refused'],
    ],
  );
  assert.equal(answers[0]!.reachable, false);
  assert.equal((await servicesHealthCached()).cached, true);
  // An emptied base changes the cache key, so a new pass runs although the old answer would be
  // good for 600 seconds.
  setEnv(t, { ENV_BASE: '' });
  resetServicesConfig();
  assert.equal((await servicesHealthCached()).services.length, 2);
});

test('the settings of the probe', () => {
  assert.deepEqual(healthSettings({}), { timeoutMs: 8000, slowMs: 3000, cacheMs: 5000 });
  // 100 is raised to 500, and an empty slow limit falls back to 3000, but an empty cache time
  // counts as 0.
  const odd = { SERVICES_HEALTH_TIMEOUT_MS: '100', SERVICES_SLOW_MS: '', SERVICES_HEALTH_CACHE_MS: '' };
  assert.deepEqual(healthSettings(odd), { timeoutMs: 500, slowMs: 3000, cacheMs: 0 });
});
