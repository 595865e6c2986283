/*
 * Fills an install folder with a usage log, a compressed session file and a price list, then
 * checks the summary that the gateway computes from them. The entries are dated relative to one
 * `now`, so that each falls on a known day or outside the seven that are asked for. The end tries
 * odd values for the number of days.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { zstdCompressSync } from 'node:zlib';
import { appendLines } from '#common';
import { startGateway } from '#tests/gateway';

const DAY = 86_400_000;

test('usage counts turns, tokens and their estimated cost by day and by model', async (t) => {
  const gateway = await startGateway(t);
  const now = Date.now();
  // Two of these count. The third is older than seven days, and the last has no time, which fails
  // the comparison with the window's start.
  appendLines(path.join(gateway.install, 'var/usage/requests.jsonl'), [
    { at: now, model: 'local-model', ok: true },
    { at: now - 2 * DAY, ok: false },
    { at: now - 8 * DAY, model: 'local-model', ok: true },
    { model: 'no-time', ok: true },
  ]);
  // A line cut off in the middle must not spoil the ones before it.
  fs.appendFileSync(path.join(gateway.install, 'var/usage/requests.jsonl'), '{"at":');

  const session = path.join(gateway.install, 'dsh-home/sessions/--work--/session-1/session.v1.jsonl.zstd');
  // Each answer is compressed on its own, so the joined file holds several frames.
  const answer = (time: number, model: string, inputTokens: number, outputTokens: number) => {
    const usage = { inputTokens, outputTokens, totalTokens: inputTokens + outputTokens };
    const event = { type: 'assistant/message', time, data: { message: { model }, usage } };
    return zstdCompressSync(`${JSON.stringify(event)}\n`);
  };
  fs.mkdirSync(path.dirname(session), { recursive: true });
  // The six bytes of a torn frame sit between whole ones; the answer behind them must still be
  // found. The file itself is new, so its age does not exclude it, but its last answer is nine
  // days old.
  fs.writeFileSync(
    session,
    Buffer.concat([
      answer(now, 'deepseek-flash', 10_000_000, 0),
      zstdCompressSync('torn').subarray(0, 6),
      answer(now - DAY, 'constructor', 1_000_000, 500_000),
      answer(now - 9 * DAY, 'deepseek-flash', 1, 1),
    ]),
  );
  fs.mkdirSync(path.join(gateway.install, 'config'));
  // `free` is no number, so the built-in price of that model has to survive.
  const prices = { 'deepseek-flash': { input: 0.6, output: 2 }, 'deepseek-v4-pro': { input: 'free' } };
  fs.writeFileSync(path.join(gateway.install, 'config/pricing.json'), JSON.stringify(prices));

  const { window, totals, byDay, byModel, price } = (await gateway.get('/usage/summary?days=7')).body.data;
  assert.equal(window.days, 7);
  // 10 million input tokens at 0.6 make 6; the model without a price adds 1 + 2 = 3 at the
  // default.
  assert.deepEqual(totals, { requests: 2, tokens: 11_500_000, input: 11_000_000, output: 500_000, cost: 9 });
  assert.equal(byDay.length, 7);
  const [date, requests, cost] = [byDay[6].date, byDay[6].requests, byDay[6].cost];
  // The Swedish locale writes a local date as year-month-day, the form that the summary uses.
  assert.deepEqual([date, requests, cost], [new Date(now).toLocaleDateString('sv'), 1, 6]);
  // Index 6 is today, so 5 is yesterday, 4 holds the turn of two days ago, and 0 is empty.
  assert.deepEqual([byDay[5].cost, byDay[4].requests, byDay[0].tokens], [3, 1, 0]);
  // Models from the session files come first, then those known only from the log. The turn without
  // a model counts for the default one.
  assert.deepEqual(
    byModel.map((row: { model: string; requests: number }) => [row.model, row.requests]),
    [
      ['deepseek-flash', 1],
      ['constructor', 0],
      ['local-model', 1],
    ],
  );
  assert.deepEqual(price['deepseek-v4-pro'], { input: 2, output: 8 });

  // 0 and `abc` fall back to the usual 30, while -3 is a number and is raised to 1; 500 is cut to
  // 365.
  for (const [asked, days] of [
    ['', 30],
    ['?days=0', 30],
    ['?days=500', 365],
    ['?days=-3', 1],
    ['?days=abc', 30],
  ] as const) {
    const summary = (await gateway.get(`/usage/summary${asked}`)).body.data;
    assert.deepEqual([summary.window.days, summary.byDay.length], [days, days], asked);
  }
});
