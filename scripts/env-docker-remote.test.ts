/*
 * Runs the remote deployment check as a command against an environment service started for the
 * test, first with a test double of docker, then in setups where it must fail.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installDocker } from '#tests/doubles/docker';
import { startService } from '#tests/service';
import { freePort } from '#tests/support';
import { runScript } from './lib/run.fixture.ts';

const TOKEN = { ENV_TOKEN: 'env-secret' };

test('the deployment run follows an app from its first version to its removal', async (t) => {
  const { env: docker, running } = await installDocker(t);
  const service = await startService(t, 'envsvc', { ...docker, ...TOKEN });
  // The trailing slash is deliberate input: the script has to cope with a base address that ends
  // in one.
  const { code, output } = await runScript('env-docker-remote.ts', [], {
    ENV_BASE: `${service.url}/`,
    ...TOKEN,
    PATH: docker.PATH,
  });
  assert.equal(code, 0, output.join('\n'));
  assert.equal(output.at(-1), '结果：10 通过 / 0 失败 / 共 10');
  // The run has to remove whatever it started.
  assert.deepEqual(running(), []);
});

test('the deployment run tells what isn’t real', async (t) => {
  const simulated = await startService(t, 'envsvc', TOKEN);
  // Exit code 1 means that checks failed, 2 that the service couldn't be reached at all. Without
  // the docker settings the service only simulates, which the run must not accept.
  const cases: [string, Record<string, string>, number, RegExp][] = [
    ['simulated environments', { ENV_BASE: simulated.url, ...TOKEN }, 1, /失败项：\n {2}- 驱动是 docker 且可用 → /],
    ['no token', { ENV_BASE: simulated.url }, 1, /✗ 创建环境（docker） → HTTP 401/],
    ['no service', { ENV_BASE: `http://127.0.0.1:${await freePort()}` }, 2, /^远端验收异常：GET .*ECONNREFUSED.*$/m],
  ];
  await Promise.all(
    cases.map(async ([name, env, expected, told]) => {
      const { code, output } = await runScript('env-docker-remote.ts', [], env);
      assert.equal(code, expected, name);
      assert.match(output.join('\n'), told, name);
    }),
  );
});
