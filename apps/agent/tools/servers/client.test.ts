/*
 * Checks `meet` against a scripted server instead of a real process. The script answers
 * `initialize` by itself, leaves the rest to a function of the test, and keeps what was sent for
 * comparison. The first test matches answers to their questions and plays a server that asks
 * something itself; the second goes through the ways in which a call fails.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { meet } from './client.ts';
import type { Message, ServerProcess } from './process.ts';

/** A server that answers as the test says, and keeps what it was sent. */
function scripted(answer: (message: Message, server: ServerProcess) => void): ServerProcess & { sent: Message[] } {
  const sent: Message[] = [];
  const server = {
    sent,
    start: async () => {},
    close: async () => {},
    complaint: () => '',
    send: (message: Message) => {
      sent.push(message);
      // `onmessage` is looked up at this moment, since `meet` sets it only after the server object
      // is made.
      if (message.method === 'initialize') server.onmessage?.({ id: message.id, result: { capabilities: {} } });
      else answer(message, server);
    },
  } as ServerProcess & { sent: Message[] };
  return server;
}

test('answers find their questions in any order, and whatever a server asks gets one', async () => {
  const heard: string[] = [];
  // Ids count from 0, which `initialize` takes, so the two calls below are 1 and 2. Call 1 is
  // answered last, and with its id as the text "1".
  const server = scripted(({ id, params }, { onmessage: say }) => {
    if ((params as Message | undefined)?.late) setImmediate(() => say?.({ id: String(id), result: { late: true } }));
    else if (id === 2) say?.({ id, result: { late: false } });
  });
  const ask = await meet(server, 60_000, (notice) => heard.push(notice));
  const answers = Promise.all([ask('tools/call', { late: true }, 60_000), ask('tools/call', {}, 60_000)]);
  assert.deepEqual(await answers, [{ late: true }, { late: false }]);

  for (const method of ['ping', 'roots/list']) server.onmessage?.({ id: method, method });
  assert.deepEqual(server.sent.slice(-2), [
    { id: 'ping', result: {} },
    { id: 'roots/list', error: { code: -32_601, message: 'Method not found: roots/list' } },
  ]);
  // Without an id it is a notice, so it is handed on and nothing is sent back.
  server.onmessage?.({ method: 'notifications/tools/list_changed' });
  assert.deepEqual(heard, ['notifications/tools/list_changed']);
});

test('a refusal tells why; a call without an answer ends at its limit, or with the server', async () => {
  const refused = scripted(({ id, method }, { onmessage: say }) => {
    if (method === 'tools/list') say?.({ id, error: { code: -32_000, message: 'no token' } });
  });
  const ask = await meet(refused, 60_000, () => {});
  await assert.rejects(ask('tools/list', {}, 60_000), /^Error: no token$/);
  await assert.rejects(ask('tools/call', {}, 1), /timed out/);
  // The cancellation goes out before the call is rejected, so it is already the last message here.
  assert.equal(refused.sent.at(-1)?.method, 'notifications/cancelled');

  // `ask` runs up to its wait at once, so this question is open when the next line closes the
  // server.
  const unanswered = ask('tools/call', {}, 60_000);
  refused.onclose?.();
  await assert.rejects(unanswered, /Connection closed/);
  await assert.rejects(ask('tools/call', {}, 60_000), /Connection closed/);
});
