/*
 * Kills the service in the middle of five releases, at a different point each time, and checks
 * after the restart that 1.0.0 answers again. A script placed before the Docker double in PATH, a
 * silent download server and apps that turn unhealthy bring a release to the wanted point, and
 * `isReached` tells when to kill. The cases share one environment, so each needs the 1.0.0 that
 * the one before had to leave behind.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { EnvRelease, ReleaseStepName } from '#contracts/environment-releases';
import { installDocker } from '#tests/doubles/docker';
import { packApp, startEnvironments } from '#tests/environments';
import { serve, tempDir, until } from '#tests/support';

test('a service killed in any step of a release comes back with the version before, and says so', async (t) => {
  const docker = await installDocker(t);
  const bin = tempDir(t);
  const [stuck, held] = [path.join(bin, 'stuck'), path.join(bin, 'held')];
  // The move succeeds for one `commit` only, since `stuck` is gone afterwards. That call sleeps in
  // place of Docker, later ones pass through, and the file `held` shows that the step was reached.
  const hold = `[ "$1" = commit ] && mv '${stuck}' '${held}' 2>/dev/null && exec sleep 1000`;
  // PATH is set back for the `exec`; otherwise `docker` would find this same script again and
  // loop.
  const command = `#!/bin/sh\n${hold}\nPATH='${docker.env.PATH}' exec docker "$@"\n`;
  fs.writeFileSync(path.join(bin, 'docker'), command, { mode: 0o755 });
  let service = await startEnvironments(t, { ...docker.env, PATH: `${bin}:${docker.env.PATH}` });
  const { id } = await service.create({ appId: 'pump' });
  // The kill breaks the open request, so its failure becomes null instead of failing the test.
  const release = (version: string, body: object) =>
    service.ask('POST', `/env/vms/${id}/release`, { version, ...body }).catch(() => null);
  const versionKept = async () => (await service.ask('GET', `/env/vms/${id}`)).body.data.appVersion;
  const newest = async (): Promise<EnvRelease> => (await service.ask('GET', '/env/releases')).body.data.releases[0];
  /** How many containers were started since that of a version, itself included. */
  const runsSince = (version: string) => {
    const runs = docker.calls().filter(([name]) => name === 'run');
    // With runs of 1.0.0, 6.0.0 and 1.0.0, `first` is 1 and the result 3 - 1 = 2: a container was
    // started after that of 6.0.0, so the return was under way.
    const first = runs.findIndex((args) => args.includes(`APP_VERSION=${version}`));
    return first < 0 ? 0 : runs.length - first;
  };
  assert.equal((await release('1.0.0', { artifact: packApp(t, '1.0.0') }))?.status, 200);

  // Written after the release of 1.0.0, so that no `commit` of that release can use it up.
  fs.writeFileSync(stuck, ''); // the next container to be copied never is
  let asked = false;
  const silent = await serve(t, () => {
    asked = true;
  });
  const good = (version: string) => ({ artifact: packApp(t, version) });
  const ill = (version: string, healthy: string) => ({
    artifact: packApp(t, version, `const healthy = (asked) => ${healthy};`),
  });
  // `never` already fails the deployment, while `once` is healthy for the first question, gets
  // through the deployment and fails the health check.
  const [never, once] = ['false', 'asked === 1'];
  // A `failedAt` of null stands for a kill after which the newest recorded release is still that
  // of 1.0.0.
  const cases: [version: string, body: object, isReached: () => unknown, failedAt: ReleaseStepName | null][] = [
    ['2.0.0', { artifactUrl: silent }, () => asked, null],
    ['3.0.0', good('3.0.0'), () => fs.existsSync(held), null],
    ['4.0.0', ill('4.0.0', never), () => runsSince('4.0.0') > 0, '部署'],
    [
      '5.0.0',
      ill('5.0.0', once),
      async () => [await versionKept(), (await newest()).version].includes('5.0.0'),
      '健康检查',
    ],
    ['6.0.0', ill('6.0.0', once), () => runsSince('6.0.0') > 1, '健康检查'],
  ];
  for (const [version, body, isReached, failedAt] of cases) {
    const running = release(version, body);
    await until(`the release of ${version} to come that far`, isReached);
    await service.kill();
    await running;
    service = await service.restart();
    await until(`the version before ${version}`, async () => {
      const { says } = (await service.ask('GET', '/apps/pump/api/')).body;
      // The old version may answer before the broken release is recorded, so cases with a
      // `failedAt` wait for both.
      return says === '1.0.0' && (!failedAt || (await newest()).version === version);
    });
    const last = await newest();
    const told = last.version === '1.0.0' ? null : last.steps.find(({ ok }) => !ok)!.name;
    assert.deepEqual([await versionKept(), told], ['1.0.0', failedAt], version);
    assert.deepEqual([last.ok, last.rolledBack, docker.emptied()], [!failedAt, Boolean(failedAt), []], version);
  }
});
