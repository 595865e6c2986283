import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { buildZip } from '#artifact';
import type { ReleaseStep } from '#contracts/environment-releases';
import { installDocker } from '#tests/doubles/docker';
import { packApp, startEnvironments } from '#tests/environments';
import { tempDir } from '#tests/support';

const shortened = (steps: ReleaseStep[]) => steps.map(({ name, ok }) => `${name} ${ok}`).join(', ');

test('a version that fails gives way to the code that ran before it', async (t) => {
  const docker = await installDocker(t);
  const service = await startEnvironments(t, docker.env);
  const vm = await service.create({ appId: 'pump' });
  const answers = async () => (await service.ask('GET', '/apps/pump/api/')).body;
  const settings = path.join(service.folder, 'services/var/envsvc/app-env/pump.env');
  fs.mkdirSync(path.dirname(settings));
  fs.writeFileSync(settings, 'CONSENT=yes\n');
  const needsConsent = 'if (!process.env.CONSENT) process.exit(3);';
  const release = (version: string, code: string) =>
    service.ask('POST', `/env/vms/${vm.id}/release`, { version, artifact: packApp(t, version, code) });

  const broken = await release('0.9.0', 'process.exit(1);');
  assert.equal(broken.body.message, '发布失败于「部署」，已自动回滚');
  const { status: state, appVersion } = (await service.ask('GET', `/env/vms/${vm.id}`)).body.data;
  assert.deepEqual([state, appVersion, docker.running()], ['stopped', null, []]);

  const first = await release('1.0.0', needsConsent);
  assert.equal(first.status, 200, JSON.stringify(first.body));
  assert.equal(shortened(first.body.data.steps), '预检 true, 快照（回滚点） true, 部署 true, 健康检查 true');
  assert.deepEqual(await answers(), { says: '1.0.0', version: '1.0.0' });

  const notes = path.join(tempDir(t), 'notes.txt');
  fs.writeFileSync(notes, 'to do');
  const noPackage = await service.ask('POST', `/env/vms/${vm.id}/release`, { version: '7.0.0', artifact: notes });
  assert.equal(noPackage.body.message, '发布失败于「预检」，未回滚');

  const cases: [string, string, string][] = [
    ['2.0.0', 'console.error("no pump"); process.exit(1);', '部署'],
    ['3.0.0', 'const healthy = (asked) => asked === 1;', '健康检查'],
  ];
  for (const [version, code, failedAt] of cases) {
    const { status, body } = await release(version, code);
    assert.deepEqual([status, body.message], [409, `发布失败于「${failedAt}」，已自动回滚`]);
    assert.equal(body.data.rolledBack, true);
    assert.deepEqual(await answers(), { says: '1.0.0', version: '1.0.0' });
    assert.equal((await service.ask('GET', `/env/vms/${vm.id}`)).body.data.appVersion, '1.0.0');
    if (failedAt === '部署') assert.match(body.data.steps[2].error, /^container_not_healthy: .*no pump/s);
  }

  const snapshots = path.join(docker.root, 'snapshots');
  fs.renameSync(snapshots, `${snapshots}.full`);
  fs.writeFileSync(snapshots, 'no room');
  for (const [version, code, failedAt] of cases) {
    assert.equal((await release(version, code)).body.message, `发布失败于「${failedAt}」，已自动回滚`);
    assert.deepEqual(await answers(), { says: '1.0.0', version: '1.0.0' }, 'also where nothing could be put by');
  }
  fs.rmSync(snapshots);

  fs.rmSync(settings);
  const { body } = await release('4.0.0', 'process.exit(1);');
  assert.equal(body.message, '发布失败于「部署」，未回滚');
  assert.deepEqual([body.data.rolledBack, docker.running()], [false, []]);
  const after = async () => (await service.ask('GET', `/env/vms/${vm.id}`)).body.data;
  assert.deepEqual([(await after()).status, (await after()).appVersion], ['stopped', '1.0.0']);
  const refused = await service.ask('POST', `/env/vms/${vm.id}/start`);
  assert.deepEqual([refused.status, refused.body.reason], [500, 'start_failed']);
  fs.writeFileSync(settings, 'CONSENT=yes\n');
  assert.equal((await service.ask('POST', `/env/vms/${vm.id}/start`)).status, 200, 'what was missing is there again');
  assert.deepEqual(await answers(), { says: '1.0.0', version: '1.0.0' });
});

test('a plan stops at the first environment that fails, and brings back those before it', async (t) => {
  const service = await startEnvironments(t, (await installDocker(t)).env);
  const ids: string[] = [];
  for (let n = 0; n < 5; n++) ids.push((await service.create({ appId: 'pump' })).id);
  const all = { appId: 'pump', vmIds: ids.toReversed() };
  const old = await service.ask('POST', '/env/release-plan', { ...all, artifact: packApp(t, '1.0.0'), batchSize: 50 });
  assert.deepEqual([old.status, old.body.data.canaryVmId, old.body.data.batchSize], [200, ids[0], 20]);

  const artifact = packApp(t, '2.0.0', `if (VM_ID === '${ids[2]}') process.exit(1);`);
  const { status, body } = await service.ask('POST', '/env/release-plan', {
    ...all,
    version: '2.0.0',
    artifact,
    batchSize: 3,
  });
  const { batches, rollbacks, failedVmId } = body.data;
  assert.deepEqual([status, failedVmId], [207, ids[2]]);
  assert.deepEqual(batches, [
    {
      vmIds: ids.slice(1, 4),
      results: [
        { vmId: ids[1], ok: true, failedAt: null },
        { vmId: ids[2], ok: false, failedAt: '部署' },
      ],
      ok: false,
    },
  ]);
  assert.deepEqual(
    rollbacks,
    [ids[1], ids[0]].map((vmId) => ({ vmId, ok: true, error: null, appVersion: '1.0.0' })),
  );
  const { vms } = (await service.ask('GET', '/env/vms')).body.data;
  for (const [n, { port, deployedBy, snapshots }] of vms.entries()) {
    const running = await (await fetch(`http://127.0.0.1:${port}/`)).json();
    assert.deepEqual(running, { says: '1.0.0', version: '1.0.0' }, `environment ${n}`);
    assert.deepEqual(
      [deployedBy, snapshots.length],
      [['rollback:auto', 'rollback:auto', 'direct'][n] ?? 'direct', n < 3 ? 2 : 1],
    );
  }

  const canary = { ...all, version: '3.0.0', artifact, simulateFailVmId: ids[0] };
  const failed = await service.ask('POST', '/env/release-plan', canary);
  assert.deepEqual([failed.status, failed.body.reason, failed.body.data.plan.ok], [502, 'canary_failed', false]);
  assert.deepEqual(failed.body.data.steps, [{ name: '模拟失败', ok: false, ms: 0, error: 'simulateFailVmId' }]);
  const { plans } = (await service.ask('GET', '/env/plans')).body.data;
  assert.deepEqual(
    plans.map((plan: { ok: boolean }) => plan.ok),
    [true, false, false],
  );
});

test('a deploy that fails leaves the version that was there', async (t) => {
  const docker = await installDocker(t);
  const service = await startEnvironments(t, docker.env);
  const { id } = await service.create({ appId: 'pump' });
  const deploy = (body: object) => service.ask('POST', `/env/vms/${id}/deploy`, { version: '2.0.0', ...body });
  const first = await deploy({ version: '1.0.0', artifact: packApp(t, '1.0.0') });
  assert.deepEqual([first.status, first.body.data.entry], [200, `http://127.0.0.1:${first.body.data.vm.port}/`]);

  const pageOnly = path.join(tempDir(t), 'page.vapp');
  const manifest = Buffer.from('{"type":"cs"}');
  fs.writeFileSync(pageOnly, buildZip([{ name: 'manifest.json', data: manifest }]));
  const torn = path.join(tempDir(t), 'torn.vapp');
  fs.writeFileSync(torn, fs.readFileSync(pageOnly).subarray(0, -5));
  const wrapped = path.join(tempDir(t), 'wrapped.vapp');
  const names = ['.DS_Store', 'app/', 'app/manifest.json', 'app/index.html'];
  fs.writeFileSync(wrapped, buildZip(names.map((name) => ({ name, data: manifest }))));
  const cases: [body: object, status: number, reason: string][] = [
    [{ artifact: '/not/here.vapp' }, 400, 'artifact_not_found'],
    [{ artifact: wrapped }, 400, 'bad_artifact'],
    [{ artifactUrl: 'http://127.0.0.1:1/pump' }, 400, 'artifact_download_failed'],
    [{ artifact: pageOnly }, 400, 'cs_backend_missing'],
    [{ artifact: torn }, 500, 'internal_error'],
    [{ artifact: packApp(t, '2.0.0', 'process.exit(1);') }, 500, 'deploy_failed'],
  ];
  for (const [body, status, reason] of cases) {
    const reply = await deploy(body);
    assert.deepEqual([reply.status, reply.body.reason], [status, reason]);
    assert.deepEqual((await service.ask('GET', '/apps/pump/api/')).body, { says: '1.0.0', version: '1.0.0' });
  }
  const release = await service.ask('POST', `/env/vms/${id}/release`, { artifact: wrapped });
  assert.deepEqual([release.status, shortened(release.body.data.steps)], [409, '预检 false']);
  const { appVersion, status } = (await service.ask('GET', `/env/vms/${id}`)).body.data;
  assert.deepEqual([appVersion, status, docker.emptied()], ['1.0.0', 'running', []]);
});
