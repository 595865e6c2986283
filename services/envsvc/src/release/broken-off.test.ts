import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { EnvRelease, ReleaseStepName } from '#contracts/environment-releases';
import { installDocker } from '#tests/doubles/docker';
import { packApp, startEnvironments } from '#tests/environments';
import { serve, until } from '#tests/support';

test('a service killed in any step of a release comes back with the version before, and says so', async (t) => {
  const docker = await installDocker(t);
  let service = await startEnvironments(t, docker.env);
  const { id } = await service.create({ appId: 'pump' });
  const release = (version: string, body: object) =>
    service.ask('POST', `/env/vms/${id}/release`, { version, ...body }).catch(() => null);
  const versionKept = async () => (await service.ask('GET', `/env/vms/${id}`)).body.data.appVersion;
  const newest = async (): Promise<EnvRelease> => (await service.ask('GET', '/env/releases')).body.data.releases[0];
  const calls = (command: string) => docker.calls().filter(([name]) => name === command).length;
  assert.equal((await release('1.0.0', { artifact: packApp(t, '1.0.0') }))?.status, 200);

  let [asked, before] = [false, { commit: 0, run: 0 }];
  const isNext = (command: 'commit' | 'run', n = 1) => calls(command) === before[command] + n;
  const silent = await serve(t, () => {
    asked = true;
  });
  const good = (version: string) => ({ artifact: packApp(t, version) });
  const ill = (version: string) => ({ artifact: packApp(t, version, 'const healthy = (asked) => asked === 1;') });
  const cases: [version: string, body: object, isReached: () => unknown, failedAt: ReleaseStepName | null][] = [
    ['2.0.0', { artifactUrl: silent }, () => asked, null],
    ['3.0.0', good('3.0.0'), () => isNext('commit'), null],
    ['4.0.0', good('4.0.0'), () => isNext('run'), '部署'],
    ['5.0.0', ill('5.0.0'), async () => (await versionKept()) === '5.0.0', '健康检查'],
    ['6.0.0', ill('6.0.0'), () => isNext('run', 2), '健康检查'],
  ];
  for (const [version, body, isReached, failedAt] of cases) {
    before = { commit: calls('commit'), run: calls('run') };
    const running = release(version, body);
    await until(`the release of ${version} to come that far`, isReached);
    await service.kill();
    await running;
    service = await service.restart();
    await until(`the version before ${version}`, async () => {
      const { says } = (await service.ask('GET', '/apps/pump/api/')).body;
      return says === '1.0.0' && (!failedAt || (await newest()).version === version);
    });
    const last = await newest();
    const told = last.version === '1.0.0' ? null : last.steps.find(({ ok }) => !ok)!.name;
    assert.deepEqual([await versionKept(), told], ['1.0.0', failedAt], version);
    assert.deepEqual([last.ok, last.rolledBack, docker.emptied()], [!failedAt, Boolean(failedAt), []], version);
  }
});
