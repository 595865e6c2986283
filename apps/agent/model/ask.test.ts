/*
 * Calls `askModel` directly, against small local servers, to check how long it waits, what its
 * errors give away and which gaps in an answer it bears. Requests travel over real connections
 * while the timers stand still until a test moves them, so a test has to let the one catch up
 * before it moves the other.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { modelScript, startModel } from '#tests/doubles/model';
import { serve, tempDir } from '#tests/support';
import { askModel } from './ask.ts';
import { keptDoors } from './doors.ts';

const MINUTE = 60_000;

/** Asks in this process, whose timers the test moves. */
async function asking(t: TestContext, script: string) {
  const model = await startModel(t, { silent: true });
  // `setImmediate` is not in this list because `see` needs it to run. The clock is not either: a
  // test that depends on `Date.now` replaces it by itself.
  t.mock.timers.enable({ apis: ['setInterval', 'setTimeout'] });
  const endpoint = { doors: keptDoors(tempDir(t), model.url), key: 'key', model: 'm', maxTokens: 100 };
  const heard = { signs: 0 };
  const answer = askModel(
    endpoint,
    { system: 's', messages: [{ role: 'user', content: [{ type: 'text', text: script }] }] },
    { alive: () => heard.signs++, thinking() {}, text() {} },
  );
  // The test awaits the answer only later. Without a handler by then, an early failure would count
  // as an unhandled rejection; whoever awaits `answer` still gets it.
  answer.catch(() => {});
  return { model, heard, answer };
}

/** Requests and answers are real, and take their time. */
async function see(what: () => boolean): Promise<void> {
  // Each round lets the event loop handle what has arrived. There is no limit here: a condition
  // that never comes true keeps the test waiting.
  while (!what()) await new Promise(setImmediate);
}

test('whoever stands in the queue of a busy server shows life, for ten minutes', async (t) => {
  const now = t.mock.method(Date, 'now', () => 0).mock;
  const { model, heard, answer } = await asking(t, modelScript([{ held: 'busy' }, '好']));
  // Signs of life are given only once the connection stands, so the request must have reached the
  // server before time moves.
  await see(() => model.requests.length === 1);
  // The queue was entered at 0, so signs end at 600,000 ms. At 599,999 three ticks of a second
  // give three signs; at 600,000 exactly they give none.
  now.mockImplementation(() => 10 * MINUTE - 1);
  t.mock.timers.tick(3000);
  assert.equal(heard.signs, 3);
  now.mockImplementation(() => 10 * MINUTE);
  t.mock.timers.tick(3000);
  assert.equal(heard.signs, 3, 'then whoever started the turn decides');
  model.release('busy');
  assert.equal((await answer).content[0]!.text, '好');
  assert.equal(model.requests.length, 1, 'asked anew, it would stand at the end');
});

test('a model that still loads is asked every ten seconds', async (t) => {
  // Twelve refusals are more than the three waits of `RETRY_WAITS_MS`. A loading model does not
  // use those up; each time it gets 10 seconds, which takes two rounds of 5000 below.
  const { model, answer } = await asking(t, modelScript([{ error: 503, message: 'Loading model', times: 12 }, '好']));
  await see(() => {
    t.mock.timers.tick(5000);
    return model.requests.length === 13;
  });
  assert.equal((await answer).content[0]!.text, '好');
});

/** Asks an endpoint that answers every question with this text. */
async function toldBy(t: TestContext, reply: string, key: string) {
  // No status is set, so it is 200, and `send` hands even an error to the reader of the stream.
  const url = await serve(t, (_, res) => res.end(reply));
  return askModel(
    { doors: keptDoors(tempDir(t), url), key, model: 'm', maxTokens: 100 },
    { system: 's', messages: [{ role: 'user', content: [{ type: 'text', text: '你好' }] }] },
    { alive() {}, thinking() {}, text() {} },
  );
}

const streamed = (...events: object[]) => events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('');

test('an error that comes with a status of success keeps the key to itself as well', async (t) => {
  const key = 'sk-0123456789';
  const fault = { error: { type: 'authentication_error', message: `no such key: ${key}` } };
  // The same fault comes once as a plain body and once as an event. Neither passes through
  // `readRefusal`, so the key has to be masked on the way through the reader.
  for (const reply of [JSON.stringify(fault), streamed(fault)]) {
    await assert.rejects(toldBy(t, reply, key), /no such key: \*\*\*\*$/, reply);
  }
});

test('an endpoint may leave out how much it has read', async (t) => {
  // `null` is harder than a missing field, since a default value in a destructuring does not
  // replace it.
  const reply = streamed(
    { type: 'message_start', message: { usage: null } },
    { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
    { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: '好' } },
    { type: 'message_delta', delta: { stop_reason: 'end_turn' }, usage: null },
    { type: 'message_stop' },
  );
  assert.equal((await toldBy(t, reply, 'key')).content[0]!.text, '好');
});
