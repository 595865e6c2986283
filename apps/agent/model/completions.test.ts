/*
 * Feeds hand-made pieces of chat completions to `fromCompletions` and looks at the events that
 * come out. One test puts tool calls together again from differently numbered pieces, the other
 * checks which finish reasons end an answer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fromCompletions } from './completions.ts';

test('calls are told apart, however an endpoint counts them', () => {
  // All four cases carry the same two calls. Where an id comes with every piece, `c` has no name
  // and thus continues `b`; at a shared place, a new id with a name begins another call.
  const cases: [string, [index: number | undefined, id: string, name: string, json?: string][]][] = [
    [
      'woven into each other',
      [
        [0, 'a', 'ls'],
        [1, 'b', 'read'],
        [0, '', '', '{}'],
        [1, '', '', '{"a":'],
        [1, '', '', '1}'],
      ],
    ],
    [
      'all at the first place',
      [
        [0, 'a', 'ls', '{}'],
        [0, 'b', 'read', '{"a":1}'],
      ],
    ],
    [
      'an id with every piece',
      [
        [0, 'a', 'ls', '{}'],
        [1, 'b', 'read', '{"a":'],
        [1, 'c', '', '1}'],
      ],
    ],
    [
      'no places',
      [
        [undefined, 'a', 'ls', '{}'],
        [undefined, 'b', 'read', '{"a":1}'],
      ],
    ],
  ];
  for (const [what, pieces] of cases) {
    // A reader keeps the state of one answer, so each case needs a new one.
    const read = fromCompletions();
    const found: Record<number, string> = {};
    for (const [index, id, name, json] of pieces) {
      const call = { index, id, function: { name, arguments: json } };
      // Pieces are gathered by the index of their block, not by the endpoint's own count. Such
      // keys are listed in rising order, so `ls` comes first however the pieces were woven.
      for (const event of read({ choices: [{ delta: { tool_calls: [call] } }] })) {
        if (event.type === 'content_block_start') found[event.index] = `${event.content_block.name} `;
        if (event.type === 'content_block_delta') found[event.index] += event.delta.partial_json!;
      }
    }
    assert.deepEqual(Object.values(found), ['ls {}', 'read {"a":1}'], what);
  }
});

test('an answer ends only where the endpoint gives a reason', () => {
  const cases: [reason: unknown, stop: string | undefined][] = [
    [null, undefined],
    ['', undefined],
    ['stop', 'end_turn'],
    ['length', 'max_tokens'],
  ];
  for (const [finish_reason, stop] of cases) {
    // The piece has no usage, so only a finish reason can bring a `message_delta`; for null and
    // the empty string there must be none.
    const events = fromCompletions()({ choices: [{ delta: { content: '水' }, finish_reason }] });
    const end = events.find(({ type }) => type === 'message_delta');
    assert.equal(end?.type === 'message_delta' ? end.delta?.stop_reason : undefined, stop, String(finish_reason));
  }
});
