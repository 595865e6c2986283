/*
 * Runs a table of requests through `isEnvironmentWork`, which decides from method and path alone
 * whether a caller must grant the long waiting time.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isEnvironmentWork } from './environment-work.ts';

test('only changes of environments may take minutes', () => {
  // Near misses stand beside hits: `DELETE /env/vms/1` and `GET /env/vms/1` differ only in method,
  // `approve` and `reject` only in the last segment.
  const cases: [string, boolean][] = [
    ['POST /env/vms', true],
    ['POST /env/vms/1/deploy', true],
    ['DELETE /env/vms/1', true],
    ['GET /env/vms/1', false],
    ['POST /env/alerts/evaluate', true],
    ['POST /env/builds', true],
    ['POST /env/apps/pump/api/start', false],
    ['POST /market/api/v1/center/my-envs/1/start', true],
    ['POST /market/api/v1/center/my-env-requests', false],
    ['POST /market/api/v1/apps/pump/release', true],
    ['POST /market/api/v1/apps/pump/release/rollback', true],
    ['GET /market/api/v1/apps/pump/release', false],
    ['POST /market/api/v1/review', true],
    ['POST /env/admin/api/env-requests/1/approve', true],
    ['POST /env/admin/api/env-requests/1/reject', false],
  ];
  for (const [request, expected] of cases) {
    // The cast holds because each entry has exactly one blank.
    const [method, pathname] = request.split(' ') as [string, string];
    assert.equal(isEnvironmentWork(method, pathname), expected, request);
  }
});
