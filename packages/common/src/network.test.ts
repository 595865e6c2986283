import assert from 'node:assert/strict';
import { test } from 'node:test';
import { networkSettings } from './network.mjs';

test('proxies are taken as other programs take them, and those with which Node would not start are named', (t) => {
  const said = t.mock.method(console, 'error', () => {}).mock;
  const cases: [Record<string, string>, string][] = [
    [{ HTTP_PROXY: 'proxy:3128' }, 'http://proxy:3128/'],
    [{ http_proxy: 'HTTP://me:p%23w@proxy:3128', HTTP_PROXY: 'http://other' }, 'http://me:p%23w@proxy:3128/'],
    [{ HTTP_PROXY: 'LINE\\me:100%@proxy:3128' }, 'http://LINE%5Cme:100%25@proxy:3128/'],
    [{ HTTP_PROXY: 'http://me:p#w@proxy:3128' }, ''],
    [{ HTTP_PROXY: 'http://me:p%ffw@proxy:3128' }, ''],
    [{ HTTP_PROXY: 'http://proxy:3128/proxy.pac' }, ''],
    [{ HTTP_PROXY: 'socks5h://proxy:1080' }, ''],
  ];
  for (const [given, address] of cases) {
    const settings = networkSettings(given);
    assert.deepEqual([settings.http_proxy, settings.HTTP_PROXY, settings.https_proxy], [address, address, undefined]);
  }
  assert.equal(said.callCount(), 4);
  assert.doesNotMatch(JSON.stringify(said.calls.map((call) => call.arguments)), /p#w|p%ffw/);
  const direct = networkSettings({ NO_PROXY: '.metro.example' });
  assert.deepEqual([direct.no_proxy, direct.NO_PROXY], Array(2).fill('.metro.example,localhost,127.0.0.1,::1'));
  assert.equal(networkSettings({ no_proxy: '*' }).NO_PROXY, '*');
});
