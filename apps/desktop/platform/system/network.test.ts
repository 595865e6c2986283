/*
 * Checks the choice of proxy at two depths. One test joins the network for real and sends requests
 * to two local servers; the others hand text or a small function to `proxyOf` and `proxyByScript`,
 * so they need neither a registry nor a proxy script.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { serve, setEnv } from '#tests/support';
import { joinNetwork, proxyByScript, proxyOf } from './network.ts';

test('what goes out goes through the system’s proxy, what is on this machine does not', async (t) => {
  const proxy = await serve(t, (req, res) => res.end(`by proxy: ${req.url}`));
  const own = await serve(t, (_, res) => res.end('direct'));
  const changed = [
    'no_proxy',
    'NO_PROXY',
    'HTTP_PROXY',
    'NODE_USE_ENV_PROXY',
    'NODE_USE_SYSTEM_CA',
    'UV_THREADPOOL_SIZE',
  ];
  // A named `http_proxy` also keeps `joinNetwork` from reading the settings of Windows.
  setEnv(t, { ...Object.fromEntries(changed.map((name) => [name, undefined])), http_proxy: proxy });
  await joinNetwork([]);
  const text = async (url: string) => (await fetch(url)).text();
  // The proxy answers with the whole address it was asked for, so this host needn't exist.
  assert.equal(await text('http://updates.example/a.exe'), 'by proxy: http://updates.example/a.exe');
  assert.equal(await text(own), 'direct');
  assert.equal(process.env.NODE_USE_ENV_PROXY, '1', 'the servers that are started next hear of it');
});

test('the proxy of Windows is read as its settings name it', () => {
  const listing = (enabled: number, server: string) => `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    ProxyEnable    REG_DWORD    0x${enabled}
    ProxyServer    REG_SZ    ${server}
    ProxyOverride    REG_SZ    *.metro.example;10.0.*;<local>\r
`;
  const no_proxy = '*.metro.example,10.0.*,10.0.3.4,market';
  const addresses = ['http://10.0.3.4:8091', 'http://10.1.0.1', 'http://market:8091/', 'https://model.example'];
  const cases: [text: string, proxy: object][] = [
    [listing(0, 'proxy:8080'), {}],
    [listing(1, ''), {}],
    [listing(1, 'proxy:8080'), { http_proxy: 'http://proxy:8080', https_proxy: 'http://proxy:8080', no_proxy }],
    [listing(1, 'http=a:1;https=b:2;ftp=c:3'), { http_proxy: 'http://a:1', https_proxy: 'http://b:2', no_proxy }],
  ];
  for (const [text, proxy] of cases) assert.deepEqual(proxyOf(text, addresses), proxy, text);
});

test('a proxy script is asked for every address, and what it lets through directly stays direct', async () => {
  // An address given back unchanged means that no proxy is needed.
  const script = async (addresses: string[]) =>
    addresses.map((address) => (address.includes('.metro.example') ? address : 'http://proxy:3128/'));
  const addresses = ['https://market.metro.example/m', 'https://model.example/anthropic', 'http://data.metro.example/'];
  // The only `http:` address goes directly, which leaves `http_proxy` undefined; `model.example`
  // alone supplies the other.
  assert.deepEqual(await proxyByScript(addresses, script), {
    http_proxy: undefined,
    https_proxy: 'http://proxy:3128/',
    no_proxy: 'market.metro.example,data.metro.example',
  });
  // Strict comparison tells an undefined key from a missing one. A refused question counts as no
  // answers, not as a failure.
  const none = { http_proxy: undefined, https_proxy: undefined, no_proxy: '' };
  assert.deepEqual(await proxyByScript(addresses, () => Promise.reject(new Error('forbidden'))), none);
});
