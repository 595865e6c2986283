import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newVersion } from '#tests/market/versions';
import type { EnvironmentClient } from '../../environment-service/client.ts';
import { createDeployment } from './deployment.ts';

test('after a time-out people are told what really runs', async () => {
  const vm = { id: 'vm_1', name: '东', status: 'running', appVersion: '1.1.0' };
  const silent = { ok: false, status: 0, data: null, reason: 'env_unreachable', message: 'timeout', timedOut: true };
  const limits: (number | undefined)[] = [];
  let readable = true;
  const environments: EnvironmentClient = {
    configured: true,
    // Two environments are reported, but the first message names just one, as only vm_1 was asked
    // about.
    read: async <T>() =>
      readable ? { ...silent, ok: true, status: 200, data: { vms: [vm, { ...vm, id: 'vm_2' }] } as T } : silent,
    async change(_method, _path, _body, limitMs) {
      limits.push(limitMs);
      return silent;
    },
  };
  const deployment = createDeployment({ dataRoot: '/data', port: 8091, publicBase: '' }, environments);
  const meta = newVersion({ version: '1.1.0' });
  const { ok, reason, message } = await deployment.deployToEnv('vm_1', 'pump-a', '1.1.0', meta, 'anna');
  assert.deepEqual([ok, reason], [false, 'env_unreachable']);
  assert.equal(message, '等待超时，环境现在的状态：东 运行 v1.1.0');

  readable = false;
  const envs = ['vm_1', 'vm_2'].map((id) => ({ id })) as never;
  const plan = await deployment.callReleasePlan('pump-a', '1.1.0', meta, envs, 1, 'anna');
  assert.deepEqual([plan.ok, plan.message], [false, '等待超时，无法确认环境现在运行的版本']);
  // A single deployment passes no limit of its own. The plan's limit grows with its environments:
  // two times 600,000 ms.
  assert.deepEqual(limits, [undefined, 1_200_000]);
});
