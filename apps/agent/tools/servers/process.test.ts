/*
 * Uses real child processes, with Node itself as the server, to check that an early end is told
 * through `onclose` and that the error output is readable as one plain line.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '#tests/support';
import { startServer } from './process.ts';

test('whoever speaks with a server that has ended learns that it has, and why', async () => {
  const program = "console.error('\\x1b[31mno token\\x1b[0m\\n  see --help'); process.exit(1)";
  const server = startServer({ command: process.execPath, args: ['-e', program] });
  await until('the last words', () => server.complaint() !== '');
  const closed = new Promise<void>((resolve) => {
    server.onclose = resolve;
  });
  await server.start();
  // Writing to a process that has ended must not throw here.
  server.send({ method: 'ping' });
  await closed;
  assert.equal(server.complaint(), 'no token see --help');
  await assert.rejects(startServer({ command: '/no/such/program' }).start(), /ENOENT/);
});
