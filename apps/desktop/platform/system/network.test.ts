import assert from 'node:assert/strict';
import { test } from 'node:test';
import { serve, setEnv } from '#tests/support';
import { proxyOf, systemFetch } from './network.ts';

test('downloads go through the system’s proxy, what is on this machine does not', async (t) => {
  const proxy = await serve(t, (req, res) => res.end(`by proxy: ${req.url}`));
  const own = await serve(t, (_, res) => res.end('direct'));
  setEnv(t, { http_proxy: proxy, no_proxy: 'other.example', NO_PROXY: undefined });
  const text = async (url: string) => (await systemFetch(url)).text();
  assert.equal(await text('http://updates.example/a.exe'), 'by proxy: http://updates.example/a.exe');
  assert.equal(await text(own), 'direct');
});

test('the proxy of Windows is read as its settings name it', () => {
  const listing = (enabled: number, server: string) => `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    ProxyEnable    REG_DWORD    0x${enabled}
    ProxyServer    REG_SZ    ${server}
    ProxyOverride    REG_SZ    *.metro.example;10.0.0.1;<local>\r
`;
  const no_proxy = '*.metro.example,10.0.0.1';
  const cases: [text: string, proxy: object | null][] = [
    [listing(0, 'proxy:8080'), null],
    [listing(1, ''), null],
    [listing(1, 'proxy:8080'), { http_proxy: 'http://proxy:8080', https_proxy: 'http://proxy:8080', no_proxy }],
    [listing(1, 'http=a:1;https=b:2;ftp=c:3'), { http_proxy: 'http://a:1', https_proxy: 'http://b:2', no_proxy }],
  ];
  for (const [text, proxy] of cases) assert.deepEqual(proxyOf(text), proxy, text);
});
