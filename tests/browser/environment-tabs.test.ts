/*
 * Checks the mock server behind the 我的算力 page, first through its HTTP interface and then as the
 * sole server for the page in a browser. The first test works on one server from start to end, and
 * its calls change the stored requests, so their order matters.
 */
import assert from 'node:assert/strict';
import { request as httpRequest } from 'node:http';
import { test } from 'node:test';
import { createMockServer } from '../../scripts/lib/env-tabs-mock.ts';
import { asking } from '../service.ts';
import { serve } from '../support.ts';
import { openPage } from './browser.ts';

const REQUESTS = '/market/api/v1/center/my-env-requests';

test('the stand-in behind 我的算力 keeps requests as the services do', async (t) => {
  const url = await serve(t, createMockServer());
  const { get, send } = asking(url);
  const list = async () => (await get(REQUESTS)).body;
  const states = ({ requests }: { requests: { status: string }[] }) => requests.map(({ status }) => status);
  const atFirst = await list();
  assert.deepEqual(states(atFirst), ['rejected', 'pending', 'cancelled', 'abandoned', 'approved']);
  assert.deepEqual([atFirst.pending, atFirst.count], [1, 5]);

  // Gives the status with either the error code or the new state, so refusals and successes can be
  // compared alike.
  const act = async (id: string, action: string, body?: object) => {
    const reply = await send('POST', `${REQUESTS}/${id}/${action}`, body);
    return [reply.status, reply.body.error ?? reply.body.request.status];
  };
  const sizes = { name: 'pump-cs-console后端环境', cpu: 2, memMB: 1024, diskGB: 20 };
  assert.deepEqual(await act('envreq-bbbb2222', 'resubmit', sizes), [200, 'pending']);
  const [first] = (await list()).requests;
  // The resubmitted request stays at the head of the list, counts as attempt 3 and keeps the
  // earlier reason for its rejection.
  assert.deepEqual([first.id, first.attempt], ['envreq-bbbb2222', 3]);
  assert.equal(first.previousRejectReason, atFirst.requests[0].rejectReason);
  assert.match(first.history.at(-1).note, /^规格 1C\/512MB\/10G → 2C\/1024MB\/20G$/);
  // Each row starts from the state the row before left behind: a cancelled request can be
  // abandoned, but an abandoned one cannot be resubmitted. The last id is not valid
  // percent-encoded UTF-8 and must still get a plain 404.
  const steps: [id: string, action: string, answer: [number, string]][] = [
    ['envreq-bbbb2222', 'cancel', [200, 'cancelled']],
    ['envreq-bbbb2222', 'cancel', [409, 'not_pending']],
    ['envreq-bbbb2222', 'abandon', [200, 'abandoned']],
    ['envreq-bbbb2222', 'resubmit', [409, 'not_resubmittable']],
    ['envreq-cccc3333', 'abandon', [409, 'not_abandonable']],
    ['envreq-zzzz', 'cancel', [404, 'env_request_not_found']],
    ['%ff', 'cancel', [404, 'env_request_not_found']],
  ];
  for (const [id, action, answer] of steps) assert.deepEqual(await act(id, action), answer, `${action} ${id}`);

  // Without a body, a request is filled with defaults, and the new ids count up from 101.
  for (const id of ['envreq-new101', 'envreq-new102']) {
    const { status, body } = await send('POST', REQUESTS);
    const { name, envType, cpu, memMB, diskGB } = body.request;
    assert.deepEqual([status, body.request.id, name, envType, cpu], [201, id, '未命名申请', 'test', 1]);
    assert.deepEqual([memMB, diskGB], [512, 10]);
  }
  assert.deepEqual([(await get('/nothing-here')).status, (await get('/')).status], [404, 200]);
  // Uses the plain HTTP client because fetch would resolve the .. segments before sending, and the
  // server would never see them.
  const climbed = await new Promise((resolve) => {
    httpRequest(`${url}`, { path: '/css/../../pages/README.md' }, (reply) => resolve(reply.resume().statusCode)).end();
  });
  assert.equal(climbed, 403);
});

test('我的算力 shows a request in each of its states without a single service', async (t) => {
  const page = await openPage(t, await serve(t, createMockServer()));
  await page.getByText('pump-cs-console后端环境').first().waitFor();
  await page.getByRole('tab', { name: /申请/ }).click();
  for (const state of ['待审批', '已驳回', '已通过', '已撤回', '已废弃']) {
    await page.getByText(state).first().waitFor();
  }
});
