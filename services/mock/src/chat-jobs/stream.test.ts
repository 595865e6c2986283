/*
 * Checks `pipeJobEvents` over real HTTP: a test server pipes one job to its readers, and each
 * reader collects the frames it receives. Tests wait for the size of `job.subs` before they emit,
 * so that the readers are known to be following live. A `done` event ends the streams, which is
 * what lets a test await `ended`.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { ChatEvent } from '#contracts/chat';
import { serve, until, usedMs } from '#tests/support';
import { type ChatJob, emit } from './job.ts';
import { createJob } from './registry.ts';
import { pipeJobEvents } from './stream.ts';

const DONE: ChatEvent = { kind: 'done', ok: true, answer: '', sessionId: '', error: null };
const text = (piece: string): ChatEvent => ({ kind: 'text', text: piece });

interface Reader {
  frames: string[];
  ended: Promise<void>;
  leave(): void;
}

async function readersOf(t: TestContext, job: ChatJob): Promise<(from?: string) => Reader> {
  const url = await serve(t, (req, res) => {
    pipeJobEvents(job, res, Number(URL.parse(req.url!, 'http://x')!.searchParams.get('from')));
  });
  return (from = '') => {
    const frames: string[] = [];
    const leaving = new AbortController();
    // Runs on its own while the test goes on, filling `frames`. The catch lets `ended` resolve for
    // a reader that left as well, since aborting makes the fetch or the reading reject.
    const ended = (async () => {
      const reply = await fetch(`${url}/?from=${from}`, { signal: leaving.signal });
      let rest = '';
      for await (const piece of reply.body!.pipeThrough(new TextDecoderStream())) {
        const whole = (rest + piece).split('\n\n');
        // A piece of the body may stop in the middle of a frame; the unfinished tail waits for the
        // next piece.
        rest = whole.pop()!;
        frames.push(...whole);
      }
    })().catch(() => {});
    return { frames, ended, leave: () => leaving.abort() };
  };
}

test('a reader gets what it has not seen, then what comes, and its end', async (t) => {
  const job = createJob({});
  for (const piece of ['一', '二', '三']) emit(job, text(piece));
  const open = await readersOf(t, job);
  const reader = open('2');
  const everything = open('x');
  const leaver = open();
  await until('three readers', () => job.subs.size === 3);
  leaver.leave();
  await until('one reader fewer', () => job.subs.size === 2);
  emit(job, text('四'));
  emit(job, DONE);
  await Promise.all([reader.ended, everything.ended]);
  const seqs = (frames: string[]) => frames.map((frame) => JSON.parse(frame.slice('data: '.length)).seq);
  assert.deepEqual(
    [seqs(reader.frames), seqs(everything.frames)],
    [
      [3, 4, 5],
      [1, 2, 3, 4, 5],
    ],
  );
  await until('no followers of an ended job', () => job.subs.size === 0);

  const late = open('4'); // the job has ended: it is replayed, and the stream is over
  await late.ended;
  assert.deepEqual(seqs(late.frames), [5]);
});

test('an event is serialised once for fifty readers', async (t) => {
  const job = createJob({});
  const open = await readersOf(t, job);
  const readers = Array.from({ length: 50 }, () => open());
  await until('fifty readers', () => job.subs.size === 50);
  let serialised = 0;
  // `emit` copies `toJSON` along with the other fields, so serialising the stamped event raises
  // the counter. A second serialisation would send `{"n":2}` to some reader.
  emit(job, Object.assign(text('一'), { toJSON: () => ({ n: ++serialised }) }));
  emit(job, DONE);
  await Promise.all(readers.map((reader) => reader.ended));
  assert.equal(serialised, 1);
  assert.ok(readers.every((reader) => reader.frames[0] === 'data: {"n":1}'));
});

test('an event reaches its reader as soon in a long job as in a short one', async (t) => {
  const efforts = [];
  for (const held of [10, 5000]) {
    const job = createJob({});
    // With 5000 events the kept list is full, so the new ones reach the reader only live. Reading
    // from `held` skips the replay, and the i-th frame is the i-th new event.
    for (let i = 0; i < held; i++) emit(job, text('一'));
    const open = await readersOf(t, job);
    const reader = open(String(held));
    await until('a reader', () => job.subs.size === 1);
    const times: number[] = [];
    for (let i = 1; i <= 20; i++) {
      const start = usedMs();
      emit(job, text('二'));
      // Server and reader share this process, so the loop has to yield for the frame to travel.
      while (reader.frames.length < i) await new Promise((resolve) => setImmediate(resolve));
      times.push(usedMs() - start);
    }
    efforts.push(times.sort((a, b) => a - b)[10]!);
    emit(job, DONE);
    await reader.ended;
  }
  t.diagnostic(`median processor time: ${efforts.map((effort) => `${effort.toFixed(2)} ms`).join(', ')}`);
  assert.ok(
    efforts.every((effort) => effort < 20),
    `${efforts}`,
  );
});
