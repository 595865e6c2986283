/*
 * Checks the isolation in a fresh process for each set of variables, because it changes the
 * environment once, as it is imported. `isolated` brings back what such a process sees, and the
 * cases compare it with what should be gone, kept or filled in.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { test } from 'node:test';
import { runChild } from '#common';
import { ISOLATED_MARKET_SESSION, ISOLATED_SERVICES_FILE } from './test-env.ts';

/** The variables of a program that began with the isolation. */
async function isolated(env: Record<string, string>): Promise<Record<string, string | undefined>> {
  const isolation = path.join(import.meta.dirname, 'test-env.ts');
  const print = 'process.stdout.write(JSON.stringify(process.env))';
  // `--import` runs the isolation before the evaluated code, so the print shows the variables
  // after the clean-up.
  const args = ['--import', isolation, '--eval', print];
  // The temporary folder is passed on because the isolated paths are derived from it: the child
  // must arrive at the same ones as the constants imported here.
  const { stdout, stderr } = await runChild(process.execPath, args, {
    env: { TMPDIR: process.env.TMPDIR, ...env },
    timeoutMs: 600_000,
  });
  // A child that failed to start prints nothing; its error text then explains the failure, before
  // the parser would complain about empty input.
  assert.ok(stdout, stderr);
  return JSON.parse(stdout);
}

test('tests see none of the caller’s settings, and those that were chosen for them', async () => {
  const mine = { DAVUDOV_SERVICES_FILE: '/mine/services.json', DAVUDOV_MARKET_SESSION_FILE: '/mine/session.json' };
  const room = { ENV_HOSTS: '[]', ENV_QUOTA: '{"vms":1}' };
  const exports = {
    ENV_TOKEN: 'x',
    DATA_ADMIN_TOKEN: 'x',
    MARKET_TOKEN: 'x',
    MARKET_ALLOW_UNSIGNED: '1',
    SIM_ENABLED: '1',
  };
  // Removed variables are missing from the JSON and read as undefined, so they are expected as
  // such.
  const gone = Object.fromEntries(Object.keys(exports).map((name) => [name, undefined]));
  const usual = { DAVUDOV_SERVICES_FILE: ISOLATED_SERVICES_FILE, DAVUDOV_MARKET_SESSION_FILE: ISOLATED_MARKET_SESSION };
  // A given `LC_ALL` is replaced, while `TZ` passes. In the last case a hosts file is chosen, so
  // no default `ENV_HOSTS` is added beside it.
  const cases: [given: Record<string, string>, seen: Record<string, string | undefined>][] = [
    [
      { ...exports, TZ: 'Asia/Shanghai', LC_ALL: 'POSIX' },
      { ...gone, ...usual, TZ: 'Asia/Shanghai', LC_ALL: 'C.UTF-8' },
    ],
    [
      { ...mine, ...room },
      { ...mine, ...room },
    ],
    [{ ENV_HOSTS_FILE: '/mine/hosts.json' }, { ENV_HOSTS_FILE: '/mine/hosts.json', ENV_HOSTS: undefined }],
  ];
  for (const [given, expected] of cases) {
    const found = await isolated(given);
    // Looks only at the names expected, since the process has other variables too.
    assert.deepEqual(Object.fromEntries(Object.keys(expected).map((name) => [name, found[name]])), expected);
  }
  const { ENV_HOSTS = '', ENV_QUOTA = '' } = await isolated({});
  assert.deepEqual([JSON.parse(ENV_HOSTS)[0].maxVms, JSON.parse(ENV_QUOTA).vms], [64, 64]);
});
