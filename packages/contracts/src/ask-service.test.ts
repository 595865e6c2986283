/*
 * Runs `askService` against a local upstream double, which answers with canned replies and records
 * the requests it gets. The rename cases go through `fetchJson`, the train searches through
 * `transfer`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startUpstream } from '#tests/doubles/upstream';
import { askService } from './ask-service.ts';
import { call } from './call.ts';

const renameTrain = call<{ title: string }, { title: string }>('POST', '/trains/:id/rename');
const findTrains = call<{ line?: string; limit?: number }, string[]>('GET', '/trains');

test('a service is asked by a declared call, whichever form its replies have', async (t) => {
  const service = await startUpstream(t, {});
  const rename = (body: unknown, status = 200) => {
    // The slash in `a/b` is encoded by `requestOf`, so the id stays one piece of the path; the
    // reply must be set before the call is sent.
    service.replies['POST /trains/a%2Fb/rename'] = { status, body };
    return askService(service.url, renameTrain, { id: 'a/b' }, { title: '一号' }, { headers: { 'x-token': 't' } });
  };
  const title = { title: '一号' };
  // Only a numeric `code` marks an envelope: `k7` is part of the plain record, while 409 inside an
  // HTTP 200 is a refusal.
  const cases: [body: unknown, status: number, ok: boolean, data: unknown][] = [
    [{ code: 0, data: title }, 200, true, title],
    [title, 201, true, title],
    [{ code: 'k7', title: '' }, 200, true, { code: 'k7', title: '' }],
    [{ code: 409, message: '重名' }, 200, false, undefined],
    [{ error: 'taken' }, 409, false, undefined],
    ['<h1>欢迎</h1>', 200, false, undefined],
  ];
  for (const [body, status, ok, data] of cases) {
    const reply = await rename(body, status);
    assert.deepEqual([reply.ok, reply.data, reply.status], [ok, data, status], JSON.stringify(body));
  }
  const { body, headers } = service.requests[0]!;
  assert.deepEqual([body, headers['x-token']], [title, 't']);
  assert.equal((await rename({ error: 'taken' }, 409)).json.error, 'taken');

  service.replies['GET /trains'] = { body: ['一号'] };
  // `silenceMs` selects `transfer`; the undefined `limit` must vanish from the query, and the `&`
  // must not split `line`.
  const found = await askService(service.url, findTrains, {}, { line: '1&2', limit: undefined }, { silenceMs: 5000 });
  assert.deepEqual([found.data, service.requests.at(-1)!.query], [['一号'], { line: '1&2' }]);
  // A refused connection resolves with status 0 instead of throwing.
  const silent = await askService('http://127.0.0.1:1', findTrains, {}, {}, { silenceMs: 5000 });
  assert.deepEqual([silent.ok, silent.status, silent.error], [false, 0, 'ECONNREFUSED']);
});
