/*
 * Runs openClientWindow against a small Node process that speaks the browser's pipe protocol, to
 * check the move to a hidden browser when the window closes during its first page load.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { test } from 'node:test';
import { notOnWindows } from '#tests/support';
import type { WindowOptions } from '../host-platform.ts';
import { openClientWindow } from './client-window.ts';

/** Stands for a browser whose user closes the window before it shows a page. Nobody can close a hidden one. */
const BROWSER = `
const fs = require('node:fs');
const say = (message) => fs.writeSync(4, JSON.stringify(message) + '\\0');
new (require('node:net').Socket)({ fd: 3, readable: true }).on('data', (data) => {
  for (const text of String(data).split('\\0').filter(Boolean)) {
    const { id, method } = JSON.parse(text);
    if (method === 'Target.setDiscoverTargets') {
      say({ method: 'Target.targetCreated', params: { targetInfo: { targetId: 'T' } } });
    }
    if (method === 'Page.navigate' && process.argv[1] === 'window') {
      say({ method: 'Target.targetDestroyed', params: { targetId: 'T' } });
      process.exit();
    }
    say({ id, result: { sessionId: 'S' } });
    if (method === 'Browser.close') process.exit();
  }
});`;

test('who closes the window before its page is there has the page go on out of sight', notOnWindows, async (t) => {
  const started: string[] = [];
  const start = (hidden: boolean) => {
    const look = hidden ? 'hidden' : 'window';
    started.push(look);
    // Descriptors 3 and 4 are the pipes over which connectDebugger writes and reads; look arrives
    // in the script as process.argv[1].
    const child = spawn(process.execPath, ['-e', BROWSER, look], {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    });
    t.after(() => child.kill());
    return child;
  };
  const options: Partial<WindowOptions> = {
    url: 'http://127.0.0.1/',
    background: '#000000',
    // False means the page has to live on, which makes a failed opening start again hidden instead
    // of throwing.
    mayClose: async () => false,
    onClosed: () => assert.fail('the client would go without its page'),
  };
  // The first child reports its target destroyed and exits at Page.navigate. The opening fails,
  // the code waits for that child's end, and start is called again with hidden true. Hence the
  // order window, hidden, and isInFront false.
  const window = await openClientWindow(start, options as WindowOptions);
  assert.deepEqual([started, await window.isInFront()], [['window', 'hidden'], false]);
  await window.end();
});
