/*
 * Runs `boot` twice against a small hand-made host, without arguments and then with a health
 * token, while two real servers open late by a mocked clock. Without the token the wait gives up
 * and an error box is shown; with it `boot` returns true.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:net';
import { test } from 'node:test';
import { freePort } from '#tests/support';
import type { Host } from '../host.ts';
import { boot } from './boot.ts';

test('a new version gets more time for its first start than any other', async (t) => {
  for (const args of [[], ['--updated', '--health-token', 'ab'.repeat(16)]]) {
    const [gatewayPort, pagesPort] = [await freePort(), await freePort()];
    const servers = [gatewayPort, pagesPort].map((port) => [createServer((socket) => socket.destroy()), port] as const);
    const shown: string[] = [];
    /** The services come up after half a minute; each look at the clock takes ten seconds. */
    const passTime = () => {
      let now = 0;
      t.mock.method(Date, 'now', () => {
        now += 10_000;
        // The first look, 10,000, starts the wait for the gateway; the next three find 10, 20 and
        // 30 seconds gone. The servers open at the last of these, when 30,000 already exceeds the
        // plain limit of 20,000.
        if (now === 40_000) for (const [server, port] of servers) server.listen(port, '127.0.0.1');
        return now;
      });
    };
    const host = {
      settings: { args, gatewayPort, pagesPort, packaged: true, dataSettings: {} },
      children: { start() {} },
      workbench: { startDshWeb: passTime },
      platform: { showMessage: async ({ title }: { title: string }) => void shown.push(title) },
      log() {},
    };
    const isUp = await boot(host as unknown as Host);
    t.mock.restoreAll();
    for (const [server] of servers) server.close();
    assert.deepEqual([isUp, shown], args.length ? [true, []] : [false, ['Tarnello 启动失败']]);
  }
});
