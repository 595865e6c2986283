/*
 * Sends an environment that runs 1.0.0 one bad package after another, through the service's HTTP
 * interface and with a container engine in place. After each refusal the app must still answer as
 * 1.0.0. The faults range from a file that isn't there to an app that ends as soon as it starts.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { buildZip } from '#artifact';
import { installDocker } from '#tests/doubles/docker';
import { packApp, startEnvironments } from '#tests/environments';
import { tempDir } from '#tests/support';

test('a deploy that fails leaves the version that was there', async (t) => {
  const docker = await installDocker(t);
  const service = await startEnvironments(t, docker.env);
  const { id } = await service.create({ appId: 'pump' });
  const deploy = (body: object) => service.ask('POST', `/env/vms/${id}/deploy`, { version: '2.0.0', ...body });
  const first = await deploy({ version: '1.0.0', artifact: packApp(t, '1.0.0') });
  assert.deepEqual([first.status, first.body.data.entry], [200, `http://127.0.0.1:${first.body.data.vm.port}/`]);

  // A readable archive with a manifest and nothing else, so there is no back end to run.
  const pageOnly = path.join(tempDir(t), 'page.vapp');
  const manifest = Buffer.from('{"type":"cs"}');
  fs.writeFileSync(pageOnly, buildZip([{ name: 'manifest.json', data: manifest }]));
  // The same archive without its last five bytes, which cuts into the zip's closing record.
  const torn = path.join(tempDir(t), 'torn.vapp');
  fs.writeFileSync(torn, fs.readFileSync(pageOnly).subarray(0, -5));
  // The manifest lies one folder down instead of at the root, as when a whole folder is zipped.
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
    // Asked after every case, because a later failure could hide that an earlier one had harmed
    // the app. In the last case the old version has to be started again first.
    assert.deepEqual((await service.ask('GET', '/apps/pump/api/')).body, { says: '1.0.0', version: '1.0.0' });
  }
  // A release finds the same fault in its first check, before anything has changed, so there is
  // nothing to roll back.
  const release = await service.ask('POST', `/env/vms/${id}/release`, { artifact: wrapped });
  assert.deepEqual([release.status, release.body.message], [409, '发布失败于「预检」，未回滚']);
  const { appVersion, status } = (await service.ask('GET', `/env/vms/${id}`)).body.data;
  assert.deepEqual([appVersion, status, docker.emptied()], ['1.0.0', 'running', []]);
});
