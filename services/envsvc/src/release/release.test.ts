/*
 * Drives releases of single environments against a Docker double and checks what answers, what is
 * recorded and what is reported. A settings file serves as a switch: code with `needsConsent`
 * starts only while the file supplies `CONSENT`, so removing it makes the return to that code fail
 * too. The steps within a test build on each other, each starting from the version and status that
 * the last one left.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { ReleaseStep } from '#contracts/environment-releases';
import { installDocker } from '#tests/doubles/docker';
import { packApp, startEnvironments, type TestEnvironments } from '#tests/environments';
import { tempDir } from '#tests/support';

/**
 * Yields text such as `预检 true, 部署 false`, so one comparison covers the names, the results and the
 * order of the steps.
 */
const shortened = (steps: ReleaseStep[]) => steps.map(({ name, ok }) => `${name} ${ok}`).join(', ');

/**
 * Goes into the packaged app, which then exits with code 3 at its start unless the variable is
 * set.
 */
const needsConsent = 'if (!process.env.CONSENT) process.exit(3);';

/** Gives the app `pump` what `needsConsent` asks for. What the file says holds from the next start. */
function consent({ folder }: TestEnvironments): string {
  const settings = path.join(folder, 'services/var/envsvc/app-env/pump.env');
  fs.mkdirSync(path.dirname(settings), { recursive: true });
  fs.writeFileSync(settings, 'CONSENT=yes\n');
  return settings;
}

test('a version that fails gives way to the code that ran before it', async (t) => {
  const docker = await installDocker(t);
  const service = await startEnvironments(t, docker.env);
  const vm = await service.create({ appId: 'pump' });
  const answers = async () => (await service.ask('GET', '/apps/pump/api/')).body;
  const settings = consent(service);
  const release = (version: string, code: string) =>
    service.ask('POST', `/env/vms/${vm.id}/release`, { version, artifact: packApp(t, version, code) });

  // No version ran before, so the return leads to a stopped environment without a version and
  // without a container.
  const broken = await release('0.9.0', 'process.exit(1);');
  assert.equal(broken.body.message, '发布失败于「部署」，已自动回滚');
  const { status: state, appVersion } = (await service.ask('GET', `/env/vms/${vm.id}`)).body.data;
  assert.deepEqual([state, appVersion, docker.running()], ['stopped', null, []]);

  // This version needs the consent given above; it is the one to which the later failures have to
  // return.
  const first = await release('1.0.0', needsConsent);
  assert.equal(first.status, 200, JSON.stringify(first.body));
  assert.equal(shortened(first.body.data.steps), '预检 true, 快照（回滚点） true, 部署 true, 健康检查 true');
  assert.deepEqual(await answers(), { says: '1.0.0', version: '1.0.0' });

  const notes = path.join(tempDir(t), 'notes.txt');
  // A plain text file is no package, so the release ends in its first step, before there is
  // anything to bring back.
  fs.writeFileSync(notes, 'to do');
  const noPackage = await service.ask('POST', `/env/vms/${vm.id}/release`, { version: '7.0.0', artifact: notes });
  assert.equal(noPackage.body.message, '发布失败于「预检」，未回滚');

  // The first version exits while it starts; the second is healthy for one question only, so it
  // survives the deployment and fails the check after it.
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
    // Index 2 is the deployment, after the first check and the snapshot. Its error has to carry
    // what the app printed before it ended.
    if (failedAt === '部署') assert.match(body.data.steps[2].error, /^container_not_healthy: .*no pump/s);
  }

  const after = async () => (await service.ask('GET', `/env/vms/${vm.id}`)).body.data;
  const act = (action: string) => service.ask('POST', `/env/vms/${vm.id}/${action}`);
  // The release now begins from a stopped environment. Its failure must leave no container
  // running, although the release itself started one.
  await act('stop');
  assert.equal((await release('3.1.0', cases[1]![1])).body.message, '发布失败于「健康检查」，已自动回滚');
  assert.deepEqual([(await after()).status, docker.running()], ['stopped', []], 'nobody has started it');
  await act('start');

  const snapshots = path.join(docker.root, 'snapshots');
  fs.renameSync(snapshots, `${snapshots}.full`);
  // A plain file takes the place of the folder, so no snapshot can be stored in it. The return to
  // 1.0.0 must work even then.
  fs.writeFileSync(snapshots, 'no room');
  assert.equal((await release('5.0.0', cases[1]![1])).body.message, '发布失败于「健康检查」，已自动回滚');
  assert.deepEqual(await answers(), { says: '1.0.0', version: '1.0.0' }, 'also where nothing could be put by');
  fs.rmSync(snapshots);

  // From here on 1.0.0 cannot start either, so both the new version and the return fail. The
  // record still names 1.0.0, stopped, which is what a later start goes by.
  fs.rmSync(settings);
  const { body } = await release('4.0.0', 'process.exit(1);');
  assert.equal(body.message, '发布失败于「部署」，未回滚');
  assert.deepEqual([body.data.rolledBack, docker.running()], [false, []]);
  assert.deepEqual([(await after()).status, (await after()).appVersion], ['stopped', '1.0.0']);
  const refused = await act('start');
  assert.deepEqual([refused.status, refused.body.reason], [500, 'start_failed']);
  // With the setting restored, a plain start suffices; no new release is needed.
  consent(service);
  assert.equal((await act('start')).status, 200, 'what was missing is there again');
  assert.deepEqual(await answers(), { says: '1.0.0', version: '1.0.0' });
});

// Without consent 2.0.0 cannot start, so the failure of 3.0.0 leaves its return undone. A rollback
// to 1.0.0 then has to replace that pending return.
test('whoever goes back further than a release that failed stays there', async (t) => {
  const service = await startEnvironments(t, (await installDocker(t)).env);
  const { id } = await service.create({ appId: 'pump' });
  const act = (action: string, body = {}) => service.ask('POST', `/env/vms/${id}/${action}`, body);
  const release = (version: string, code = '') => act('release', { version, artifact: packApp(t, version, code) });
  const settings = consent(service);
  assert.equal((await release('1.0.0')).status, 200);
  assert.equal((await release('2.0.0', needsConsent)).status, 200);
  fs.rmSync(settings);
  assert.equal((await release('3.0.0', 'process.exit(1);')).body.message, '发布失败于「部署」，未回滚');
  const { snapshots } = (await service.ask('GET', `/env/vms/${id}`)).body.data;
  const { id: snapshotId } = snapshots.find(({ appVersion }: { appVersion: string }) => appVersion === '1.0.0');
  assert.equal((await act('rollback', { snapshotId })).status, 200);
  consent(service);
  // Consent is back, so 2.0.0 could start again. Stopping and starting shows that the choice of
  // 1.0.0 outlasts a restart of the environment.
  for (const action of ['stop', 'start']) assert.equal((await act(action)).status, 200);
  assert.equal((await service.ask('GET', '/apps/pump/api/')).body.says, '1.0.0');
});
