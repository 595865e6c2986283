/*
 * Runs three first turns of new sessions and one turn of a named session with a scripted agent,
 * whose start and end go through marker files under root, so that the test decides when each run
 * may finish.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { until } from '#tests/support';
import { runtimeBench } from '../bench.fixture.ts';
import { askStream } from './ask.ts';

test('a new chat that waits for a person lends its place, and gets it back with the answer', async (t) => {
  const { agent, root } = runtimeBench(t);
  const place = (name: string) => path.join(root, name);
  agent(`
    const name = process.argv.at(-1);
    fs.writeFileSync(${JSON.stringify(root)} + '/began ' + name, '');
    const timer = setInterval(() => {
      if (!fs.existsSync(${JSON.stringify(root)} + '/end ' + name)) return;
      clearInterval(timer);
      say({ type: 'text', text: name });
    }, 10);`);
  const began = (name: string) => fs.existsSync(place(`began ${name}`));
  const waiting = new Set(['1']);
  const order: string[] = [];
  const ask = (name: string, sessionId = '') =>
    askStream({
      message: name,
      sessionId,
      isWaiting: () => waiting.has(name),
      onQueued: () => order.push(`queued ${name}`),
      beforeRun: async () => void order.push(`runs ${name}`),
    });
  const end = (name: string) => fs.writeFileSync(place(`end ${name}`), '');

  const turns = [ask('1')];
  await until('the first runs', () => began('1'));
  // Turn 2 passes the waiting turn 1 and isn't reported as queued; turn 3 is, as 2 stands before
  // it.
  turns.push(ask('2'), ask('3'));
  await until('the second runs beside it', () => began('2'));
  // Taken back before 2 ends, or 3 would find nobody at work before it.
  waiting.delete('1');
  end('2');
  await turns[1];
  end('elsewhere');
  // A named session doesn't queue with newcomers, so this run gives 3 time to look again.
  await ask('elsewhere', 's-1');
  assert.equal(began('3'), false, 'the first is at work again');
  end('1');
  end('3');
  await Promise.all(turns);
  assert.deepEqual(order, ['runs 1', 'queued 3', 'runs 2', 'runs elsewhere', 'runs 3']);
});
