/*
 * Checks how a thrown network error becomes a fault record, when it proves that the request never
 * arrived, and how codes turn into labels and exceptions. Small helpers build errors shaped as
 * fetch throws them: a TypeError whose cause carries the system code.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ConnectorError, classifyNetworkError, errorLabel, neverConnected } from './errors.ts';

/**
 * `code` is unknown so that a number can stand there too: `coded(23)` must yield an empty errno,
 * as only string codes count.
 */
const coded = (code: unknown, more: object = {}) => Object.assign(new Error('socket'), { code, ...more });
const wrapped = (cause: unknown) => new TypeError('fetch failed', { cause });

test('a request without a reply ran out of time or found nobody', () => {
  // The two errors are each other's cause, so the walk along the chain ends only because it
  // remembers what it has seen.
  const loop = new Error('loop');
  loop.cause = new Error('inner', { cause: loop });
  const nameless = Object.assign(new Error('?'), { name: '' });
  const cases: [error: unknown, code: string, message: string, errno: string][] = [
    [wrapped(coded('ECONNREFUSED')), 'endpoint_unavailable', '端点不可达（ECONNREFUSED）', 'ECONNREFUSED'],
    [wrapped(coded('ETIMEDOUT')), 'timeout', '请求超时（>50ms）', 'ETIMEDOUT'],
    [wrapped(coded('UND_ERR_BODY_TIMEOUT')), 'timeout', '请求超时（>50ms）', 'UND_ERR_BODY_TIMEOUT'],
    [
      wrapped(coded('UND_ERR_CONNECT_TIMEOUT')),
      'endpoint_unavailable',
      '端点不可达（UND_ERR_CONNECT_TIMEOUT）',
      'UND_ERR_CONNECT_TIMEOUT',
    ],
    [coded('EPIPE', { cause: coded('ETIMEDOUT') }), 'endpoint_unavailable', '端点不可达（EPIPE）', 'EPIPE'],
    [wrapped(new DOMException('', 'TimeoutError')), 'timeout', '请求超时（>50ms）', 'ABORT_ERR'],
    [new DOMException('', 'AbortError'), 'timeout', '请求超时（>50ms）', 'ABORT_ERR'],
    [coded(23), 'endpoint_unavailable', '端点不可达（Error）', ''],
    [loop, 'endpoint_unavailable', '端点不可达（Error）', ''],
    [nameless, 'endpoint_unavailable', '端点不可达（unknown）', ''],
    [undefined, 'endpoint_unavailable', '端点不可达（unknown）', ''],
  ];
  for (const [error, code, message, errno] of cases) {
    assert.deepEqual(classifyNetworkError(error, 50), { code, message, errno });
  }
});

test('only a connection that was never made proves that nothing arrived', () => {
  assert.ok(neverConnected(wrapped(coded('ECONNREFUSED', { syscall: 'connect' }))));
  assert.ok(!neverConnected(wrapped(coded('ECONNRESET', { syscall: 'read' }))));
  // EHOSTUNREACH is among the codes of a failed connection, yet a failed read shows that the
  // connection had existed.
  assert.ok(!neverConnected(wrapped(coded('EHOSTUNREACH', { syscall: 'read' }))), 'the network went away afterwards');
  assert.ok(!neverConnected(wrapped(new Error('no code'))));
});

test('labels and exceptions are for people and programs', () => {
  assert.deepEqual([errorLabel('timeout'), errorLabel('write_no_retry')], ['请求超时', 'write_no_retry']);
  const error = new ConnectorError('no_endpoint', '没有');
  assert.deepEqual([error.name, error.details], ['ConnectorError', {}]);
  // The stack text is fixed while the Error is constructed, so a name assigned later in the
  // constructor would come too late for it.
  assert.match(error.stack!, /^ConnectorError: 没有/);
});
