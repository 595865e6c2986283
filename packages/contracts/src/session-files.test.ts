/*
 * Checks `readSessionBuffer` on session logs built in memory, with no files touched. Small
 * builders make header, message and title records, and `frame` packs them as compressed JSON
 * lines. The tests then compare the counts, the events and the derived summary, for damaged and
 * empty input too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { zstdCompressSync } from 'node:zlib';
import { readSessionBuffer } from './session-files.ts';

const header = { type: 'session', id: 'session-1', createdAt: 5, cwd: '/work' };
const says = (text: string) => ({ type: 'user/message', data: { content: [{ type: 'text', text }] } });
const answers = (...texts: string[]) => ({
  type: 'assistant/message',
  data: { message: { content: [{ type: 'tool_use' }, ...texts.map((text) => ({ type: 'text', text }))] } },
});
const title = (text: string) => ({ type: 'session/title', data: { title: text } });
/**
 * No newline ends a frame, so records stay apart across frames only if the reader also splits at
 * frame borders.
 */
const frame = (...records: object[]) => zstdCompressSync(records.map((record) => JSON.stringify(record)).join('\n'));

test('every frame is read; one cut short costs itself alone', () => {
  const torn = frame(says('lost')).subarray(0, 20);
  const read = readSessionBuffer(
    Buffer.concat([frame(header), frame(says('一'), answers('二')), frame(says('三')), torn]),
  );
  // The torn frame counts among the 4 frames as well as being the bad one.
  assert.deepEqual([read.frames, read.badFrames, read.lines], [4, 1, 4]);
  assert.deepEqual(read.header, header);
  assert.deepEqual(read.events, [says('一'), answers('二'), says('三')]);
});

test('plain and empty files, broken lines, a second header', () => {
  const lines = [JSON.stringify(header), '{"type":"tor', '', '[1]', JSON.stringify({ ...header, id: 'session-2' })];
  const read = readSessionBuffer(Buffer.from(lines.join('\n')));
  // The blank line isn't counted; `[1]` is valid JSON but no record, so it is bad.
  assert.deepEqual([read.frames, read.lines, read.badLines], [0, 4, ['{"type":"tor', '[1]']]);
  assert.equal(read.header?.id, 'session-1');
  // Only the first header becomes `header`; a later one is kept as an event.
  assert.equal(read.events[0]?.id, 'session-2');
  const empty = readSessionBuffer(Buffer.alloc(0));
  assert.deepEqual([empty.frames, empty.header, empty.events, empty.summary.title], [0, null, [], '（空会话）']);
});

test('a session is named by its last title, else by its first question', () => {
  // Cut to 40 characters: 3, a space for the line break, then 36 of the 50.
  const long = `第一行\n${'长'.repeat(50)}`;
  const cases: [string, object[], string][] = [
    ['an empty title changes nothing', [title('A'), title(''), says('question')], 'A'],
    ['the question on one line, cut', [says(''), says(long)], `第一行 ${'长'.repeat(36)}`],
    ['nothing said', [answers('hello')], '（空会话）'],
  ];
  for (const [what, events, expected] of cases) {
    assert.equal(readSessionBuffer(frame(header, ...events)).summary.title, expected, what);
  }
  // The answer without text raises `assistantCount` to 2 but leaves `lastAssistant` alone;
  // `tool_use` parts don't add to `toolCalls`.
  const { summary } = readSessionBuffer(frame(header, says('q'), answers('first', ' half'), answers()));
  assert.deepEqual(summary, {
    id: 'session-1',
    createdAt: 5,
    cwd: '/work',
    parentSession: null,
    title: 'q',
    firstUser: 'q',
    lastAssistant: 'first half',
    userCount: 1,
    assistantCount: 2,
    toolCalls: 0,
  });
});
