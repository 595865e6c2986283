/*
 * Tests the service from outside, over HTTP against a started process: who may call what, the lock
 * on the data folder, calls passed on to an app, and the registering and releasing of builds.
 * Where a state is hard to reach by calls, the stored file is rewritten directly. The steps within
 * a test build on each other, so their order counts.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { createServer } from 'node:http';
import path from 'node:path';
import { test } from 'node:test';
import { asRecord, sha256 } from '#common';
import { HOST, packApp, startEnvironments } from '#tests/environments';
import { startService } from '#tests/service';
import { serve, tempDir } from '#tests/support';

test('each door opens to its own token, and some to everybody', async (t) => {
  // One service has both tokens set, the other is started without them.
  const [open, closed] = await Promise.all([
    startService(t, 'envsvc', { ENV_TOKEN: 'env', ENV_AGENT_TOKEN: 'agent' }),
    startService(t, 'envsvc'),
  ]);
  const [env, agent] = [{ 'x-env-token': 'env' }, { 'x-agent-token': 'agent' }];
  // `environment` merely begins with the right token and has to fail. An unknown path gives 401
  // without a token and 404 with one, so strangers don't learn which paths exist.
  const cases: [
    service: typeof open,
    method: string,
    path: string,
    headers: object,
    status: number,
    reason?: string,
  ][] = [
    [open, 'OPTIONS', '/anything', {}, 204],
    [open, 'DELETE', '/env/health', {}, 200],
    [open, 'GET', '/env/overview', {}, 200],
    [open, 'POST', '/env/overview', {}, 401, 'env_token_invalid'],
    [open, 'GET', '/env/vms', env, 200],
    [open, 'GET', '/env/vms', { 'x-env-token': 'environment' }, 401, 'env_token_invalid'],
    [open, 'GET', '/nothing', {}, 401, 'env_token_invalid'],
    [open, 'GET', '/nothing', env, 404, 'not_found'],
    [open, 'GET', '/env/agent/jobs?hostId=far', agent, 200],
    [open, 'GET', '/env/agent/jobs?hostId=far', env, 401, 'agent_token_invalid'],
    [open, 'POST', '/env/agent/heartbeat', agent, 400, 'host_required'],
    [open, 'POST', '/env/agent/jobs/job_1/result', agent, 404, 'job_not_found'],
    [closed, 'GET', '/env/overview', {}, 200],
    [closed, 'GET', '/env/vms', { 'x-env-token': '' }, 401, 'env_token_invalid'],
    [closed, 'GET', '/env/agent/jobs', agent, 503, 'agent_disabled'],
  ];
  for (const [service, method, target, headers, status, reason] of cases) {
    const reply = await service.send(method, target, undefined, headers as Record<string, string>);
    // A case without a reason also checks that the reply gives none.
    assert.deepEqual([reply.status, reply.body.reason], [status, reason], `${method} ${target}`);
    assert.equal(reply.headers.get('access-control-allow-origin'), '*');
  }
});

test('a data folder belongs to one service', async (t) => {
  const { folder } = await startService(t, 'envsvc');
  // Pointed at the folder of the first, which still runs and holds the lock, so the second exits
  // before it listens.
  const second = startService(t, 'envsvc', { ENV_DATA: path.join(folder, 'services/var/envsvc') });
  await assert.rejects(second, /已有另一个环境服务在使用/);
});

test('calls of an app reach its back end as they are, without anything of the caller', async (t) => {
  const service = await startEnvironments(t, {
    ENV_HOSTS: JSON.stringify([HOST, { ...HOST, id: 'far', executable: true }]),
  });
  // Echoes what it was sent, so that one comparison shows what got through. Status 418 and the
  // type `text/x-own` can't be mistaken for the service's own answers.
  const backEnd = createServer(async (req, res) => {
    const { cookie, 'x-env-token': token, accept } = req.headers;
    const body = Buffer.concat(await Array.fromAsync(req)).toString();
    res
      .writeHead(418, { 'content-type': 'text/x-own' })
      .end(`${req.method} ${req.url} ${accept} ${cookie ?? token} ${body}`);
  });
  const port = Number(new URL(await serve(t, backEnd)).port);
  const [far, near] = [await service.create({ appId: 'fan', hostId: 'far' }), await service.create({ appId: 'pump' })];
  const file = path.join(service.folder, 'services/var/envsvc/vms.json');
  // Changes `vms.json` behind the back of the service, which has to notice it at the next call.
  // Environments that aren't named stay as they are.
  const put = (changes: Record<string, object>) => {
    const { vms } = JSON.parse(fs.readFileSync(file, 'utf8'));
    const changed = vms.map((vm: { id: string }) => ({ ...vm, ...asRecord(changes[vm.id]) }));
    fs.writeFileSync(file, JSON.stringify({ vms: changed }));
  };

  // Both get the same port on purpose: a call for `fan` on the far host would otherwise end at the
  // back end of `pump` here.
  put({ [near.id]: { status: 'running', port }, [far.id]: { status: 'running', port } });
  const headers = { 'x-env-token': 'env-token', cookie: 'qz_user=1' };
  // The encoded slash and the doubled `x` must arrive unchanged. `undefined` in the reply stands
  // where a cookie or token would show.
  const reply = await service.send('PUT', '/env/apps/pump/api/a%2Fb/c?x=1&x=2', 'level', headers);
  assert.deepEqual(reply, { status: 418, body: 'PUT /a%2Fb/c?x=1&x=2 */* undefined level' });
  assert.equal(reply.headers.get('content-type'), 'text/x-own');
  // With nothing after `api/`, the call goes to `/health`.
  assert.equal((await service.ask('GET', '/apps/pump/api/')).body, 'GET /health */* undefined ');

  const elsewhere = await service.ask('GET', '/apps/fan/api');
  // Refused because of the shared port, with the far environment named in the detail.
  assert.deepEqual([elsewhere.status, elsewhere.body.detail], [502, { vmId: far.id, port }]);

  // Now both run `pump`. The local one is chosen, although the far one was created first; port 1
  // would have given 502.
  put({ [far.id]: { appId: 'pump', port: 1 } });
  assert.equal((await service.ask('GET', '/apps/pump/api/')).status, 418, 'the one beside the service');

  // A connection that fails has to come out as a refusal with a reason, not as an internal error.
  put({ [near.id]: { port: 1 } });
  const silent = await service.ask('GET', '/apps/pump/api');
  assert.deepEqual([silent.status, silent.body.reason], [502, 'app_backend_unreachable']);

  // Cut off in the middle, as after a broken write. The change must fail and leave the file as it
  // is, so that its content can still be rescued; the last assertion checks that.
  fs.writeFileSync(file, '{"vms": [');
  const damaged = await service.ask('POST', '/env/vms', {});
  assert.deepEqual([damaged.status, damaged.body.reason], [500, 'internal_error']);
  assert.match(damaged.body.message, /^vms\.json 读取失败：/);
  assert.equal(fs.readFileSync(file, 'utf8'), '{"vms": [');
});

test('a package is registered once, under the name that it gives itself', async (t) => {
  const service = await startEnvironments(t);
  const artifact = packApp(t, '1.0.0');
  const bytes = fs.readFileSync(artifact);
  // Serves the same package at any path, as a download source.
  const market = await serve(t, (_, res) => res.end(bytes));
  const register = (body: object) => service.ask('POST', '/env/builds', body);
  const text = path.join(tempDir(t), 'text');
  fs.writeFileSync(text, 'text, and long enough to be an archive');
  // In turn: nothing given, a folder, a file that is no archive, a download with the wrong
  // checksum, and an app id and a version that contradict the package's manifest, which says
  // `pump` and `1.0.0`.
  const refused: [body: object, reason: string][] = [
    [{}, 'artifact_not_found'],
    [{ artifact: path.dirname(text) }, 'bad_artifact'],
    [{ artifact: text }, 'bad_artifact'],
    [{ artifactUrl: market, sha256: 'abc' }, 'artifact_download_failed'],
    [{ artifact, appId: 'fan' }, 'manifest_app_id_mismatch'],
    [{ artifact, version: '2.0.0' }, 'manifest_version_mismatch'],
  ];
  for (const [body, reason] of refused) {
    const reply = await register(body);
    assert.deepEqual([reply.status, reply.body.reason], [400, reason]);
  }
  // The local path doesn't exist, so the download is used, and a checksum in capitals is accepted.
  const first = await register({ artifact: '/not here', artifactUrl: market, sha256: sha256(bytes).toUpperCase() });
  assert.deepEqual([first.status, first.body.data.appId, first.body.data.size], [201, 'pump', bytes.length]);
  // The same bytes from another source lead to the same build.
  const again = await register({ artifact });
  assert.deepEqual([again.status, again.body.data], [200, { ...first.body.data, idempotent: true }]);
  const { buildId } = first.body.data;
  assert.equal((await service.ask('GET', `/env/builds/${buildId}`)).body.data.buildId, buildId);

  // `fan` is there so that the plan has an environment to leave out.
  const [pump] = [await service.create({ appId: 'pump' }), await service.create({ appId: 'fan' })];
  // Names no environments: they are found by the app id of the build.
  const plan = await service.ask('POST', '/env/release-plan', { buildId });
  const { vmIds, appId, version } = plan.body.data;
  assert.deepEqual([plan.status, vmIds, appId, version], [200, [pump!.id], 'pump', '1.0.0']);
  // Fails in the first step, before a snapshot exists, so there is nothing to roll back.
  const unknown = await service.ask('POST', `/env/vms/${pump!.id}/release`, { buildId: 'bld_0' });
  assert.equal(unknown.body.message, '发布失败于「预检」，未回滚');
  assert.equal(unknown.body.data.steps[0].error, 'build_not_found: bld_0');
  // A release that failed so early is still written into the history, as its newest entry.
  const { releases } = (await service.ask('GET', '/env/releases?limit=1')).body.data;
  assert.deepEqual(releases, [unknown.body.data.release]);
});
