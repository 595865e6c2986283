/*
 * Checks that a write is never sent to a second endpoint unless the first provably did not execute
 * it. A first endpoint fails in a chosen way, either on a raw socket or with a prepared HTTP
 * answer, while a second one would always succeed. The connector is called once, and the requests
 * counted at both ends are compared with its result and its list of attempts. Another test makes
 * sure that redirects are not followed either.
 */
import assert from 'node:assert/strict';
import { createServer, type Socket } from 'node:net';
import { type TestContext, test } from 'node:test';
import { freePort, serve } from '#tests/support';
import { createConnector } from './connector.ts';
import { type Answer, platform, routesFile, success } from './northbound.fixture.ts';
import type { WriteFailoverPolicy } from './types.ts';

/** An endpoint that speaks no HTTP of its own: the case says what happens to the connection. */
async function line(t: TestContext, onRequest: (socket: Socket) => void, onConnect?: (socket: Socket) => void) {
  // Stays 0 when onConnect is given, because the connection is then dealt with before anything is
  // read from it.
  let requests = 0;
  const server = createServer((socket) => {
    // A connection left open, as in the silent case, would keep the server from closing.
    t.after(() => socket.destroy());
    // A socket error without a listener would be thrown and end the whole test process.
    socket.on('error', () => {});
    if (onConnect) return onConnect(socket);
    // Listening once makes a request that arrives in several chunks count as one.
    socket.once('data', () => {
      requests++;
      onRequest(socket);
    });
  });
  // Port 0 lets the system choose, so the address can be read only after listening has begun.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  return { base: `http://127.0.0.1:${(server.address() as { port: number }).port}`, requests: () => requests };
}

async function answering(t: TestContext, answer: Answer) {
  const { base, heard } = await platform(t, () => answer);
  return { base, requests: () => heard.length };
}

const reset = (socket: Socket) => void socket.resetAndDestroy();
/**
 * Promises 20 bytes, of which the cases send the 8 of `{"code":`. If the socket stays open the
 * body stalls; if it is ended the body breaks off.
 */
const head = 'HTTP/1.1 200 OK\r\ncontent-type: application/json\r\ncontent-length: 20\r\n\r\n';

const POLICIES = ['never', 'not_executed'] satisfies WriteFailoverPolicy[];

type First = (t: TestContext) => Promise<{ base: string; requests: () => number }>;

/** How the first endpoint fails, the code for it, its status, and whether that proves that the pump didn't start. */
const FAILURES: [name: string, first: First, code: string, status: number, proven: boolean][] = [
  [
    'refused connection',
    async () => ({ base: `http://127.0.0.1:${await freePort()}`, requests: () => 0 }),
    'endpoint_unavailable',
    0,
    true,
  ],
  ['reset before the request', (t) => line(t, reset, reset), 'endpoint_unavailable', 0, false],
  ['reset after the request', (t) => line(t, reset), 'endpoint_unavailable', 0, false],
  ['closed without a reply', (t) => line(t, (socket) => socket.end()), 'endpoint_unavailable', 0, false],
  ['reply that is no HTTP', (t) => line(t, (socket) => socket.end('?\r\n')), 'endpoint_unavailable', 0, false],
  ['silence', (t) => line(t, () => {}), 'timeout', 0, false],
  ['body that stalls', (t) => line(t, (socket) => socket.write(`${head}{"code":`)), 'timeout', 200, false],
  ['body that breaks off', (t) => line(t, (socket) => socket.end(`${head}{"code":`)), 'upstream_error', 200, false],
  ['misdirected', (t) => answering(t, [421, 'try again']), 'upstream_error', 421, false],
  ['server fault', (t) => answering(t, [500, 'boom']), 'upstream_error', 500, false],
  [
    'gateway that gave up waiting',
    (t) => answering(t, [504, { code: 0, errorCode: 'GW_TIMEOUT' }]),
    'business_error',
    504,
    false,
  ],
  [
    'refusal of the platform',
    (t) => answering(t, [409, { code: 0, errorCode: 2001, errorMessage: 'pump_locked' }]),
    'business_error',
    409,
    true,
  ],
  ['unknown path', (t) => answering(t, [404, 'no route']), 'route_not_covered', 404, true],
  [
    'standby engine',
    (t) => answering(t, [403, { code: 0, errorCode: 1006, errorMessage: 'engine_not_primary' }]),
    'failover_signal',
    403,
    true,
  ],
];

test('a write is delivered once at most', { concurrency: true }, async (t) => {
  // Each failure is paired with both policies, so 14 failures give 28 cases.
  const cases = FAILURES.flatMap((failure) => POLICIES.map((policy) => ({ failure, policy })));
  // The cases are started together, so the ones that wait for a timeout wait side by side.
  const done = cases.map(({ failure: [name, startFirst, code, status, proven], policy }) =>
    t.test(`${name}, ${policy}`, async (t) => {
      const first = await startFirst(t);
      // The second endpoint would accept the command, so whether it hears one depends on the
      // connector alone.
      const second = await platform(t, () => success({ started: true }));
      const more = { writeFailoverPolicy: policy, failoverOnErrorCodes: ['engine_not_primary'] };
      const connector = await createConnector({ config: routesFile([first.base, second.base], 'write', more) });
      // short only where no reply ever begins
      const timeoutMs = code !== 'timeout' ? 120_000 : status === 0 ? 300 : 15_000;
      // The stalled body gets 15 seconds because its header must arrive before the deadline;
      // otherwise the status would be 0 instead of 200.
      const result = await connector.invoke('pump.start', { pump: 'P1' }, { timeoutMs });
      // Both conditions are needed. A refused connection moves on under not_executed but not under
      // never, and a 500 moves on under neither, since the pump may have started.
      const movesOn = policy === 'not_executed' && proven;
      assert.deepEqual([result.attempts[0]?.code, result.attempts[0]?.httpStatus], [code, status]);
      // Not exactly one, because a refused or immediately reset connection delivers no request.
      assert.ok(first.requests() <= 1, 'the same endpoint hears it once');
      assert.deepEqual([result.ok, second.heard.length], [movesOn, movesOn ? 1 : 0]);
      if (result.ok) return;
      // Under never, a failure can be proven harmless and still not be retried, so the two flags
      // are checked separately.
      assert.deepEqual([result.error.writeNoRetry, result.error.provablyNotExecuted], [true, proven]);
      assert.match(result.error.message, /剩余 1 个候选（e2）已跳过/);
      // The endpoint that was passed over still appears among the attempts, with the reason.
      assert.equal(result.attempts[1]?.code, 'write_no_retry');
    }),
  );
  // Keeps the parent test open until its subtests have ended.
  await Promise.all(done);
});

test('a redirect takes neither a command nor a token to an address that nobody configured', async (t) => {
  const visits: string[] = [];
  const elsewhere = await serve(t, (request, response) => {
    visits.push(request.url!);
    response.end('{}');
  });
  // The statuses differ in what a following client would do: 307 and 308 repeat the POST with its
  // body, 301 and 302 usually turn it into a GET.
  for (const status of [301, 302, 307, 308]) {
    const first = await answering(t, [status, '', { location: elsewhere }]);
    const connector = await createConnector({ config: routesFile([first.base], 'write') });
    const result = await connector.invoke('pump.start');
    assert.deepEqual([result.ok, result.attempts[0]?.code], [false, 'upstream_error']);
  }
  // Checked after all four statuses, so a single visit from any of them fails the test.
  assert.deepEqual(visits, []);
});
