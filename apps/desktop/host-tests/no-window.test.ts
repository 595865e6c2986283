/*
 * Checks the fallback to the user's own browser when the client's browser refuses remote
 * debugging.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { test } from 'node:test';
import { until } from '#tests/support';
import { desktopOf } from './desktop.fixture.ts';

test('where a policy forbids a window of the client’s own, it stays, and its pages are in the user’s browser', async (t) => {
  const desktop = await desktopOf(t);
  const refusal = 'DevTools remote debugging is disallowed by the system admin.';
  const browser = desktop.settings.DAVUDOV_BROWSER!;
  // Prints the refusal and then stays alive, so the client has to go by the message, not by an
  // exit.
  fs.writeFileSync(browser, `#!/bin/sh\necho '${refusal}' >&2\nexec sleep 600\n`);
  const client = desktop.start();
  const opened = () => desktop.calls().map(({ name, args }) => [name, ...args]);
  const page = ['xdg-open', `${desktop.pages}/shell.html`];
  await until('the page', () => opened().length === 1);
  assert.equal(await desktop.start().exited, 0, 'a second start');
  // The second start leaves, and the running client opens the same address once more.
  await until('the page again', () => opened().length === 2);
  assert.deepEqual(opened(), [page, page]);
  assert.equal((await fetch(desktop.pages)).status, 200);
  assert.equal(await client.stop(), 0);
});
