/*
 * Puts a real nginx, set up from the market's guide, in front of a market and checks what can be
 * reached under the name of the apps. Running and downloading must work there, while the pages and
 * calls for signing in must not. It is skipped where nginx is missing.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { request } from 'node:http';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { codeRoot } from '#common';
import { API, PASSWORD, startMarket } from '#tests/market/market';
import { publish } from '#tests/market/versions';
import { startNginx } from '#tests/nginx';
import { freePort, needs } from '#tests/support';

/** nginx with the example of the market's guide, but for certificates and addresses. */
async function startProxy(t: TestContext, port: number, market: string): Promise<void> {
  // The configuration is read out of the guide, so an example that stops working fails here. The
  // replacements rely on its exact wording.
  const guide = fs.readFileSync(path.join(codeRoot, 'docs/market.md'), 'utf8');
  const server = /```nginx\n(.*?)```/s
    .exec(guide)![1]!
    .replace('listen 443 ssl;', `listen 127.0.0.1:${port};`)
    .replace(/^ *ssl_.*\n/gm, '')
    .replace('http://127.0.0.1:8091', market);
  await startNginx(t, `access_log off;\n${server}`, port);
}

test('under the apps’ own name nobody can be sent to a sign-in', needs('nginx'), async (t) => {
  const port = await freePort();
  const apps = `apps.example:${port}`;
  const market = await startMarket(t, { MARKET_DELIVERY_BASE: `http://${apps}` });
  // This account makes the sign-in at the end a correct one.
  await market.person('li@example.com');
  await publish(market, {}, { 'index.html': 'app' });
  await startProxy(t, port, market.url);
  // fetch would resolve '/market/run/../user/' before sending it. request sends the path as
  // written, and it can name the apps' host while connecting to 127.0.0.1.
  const ask = (target: string, method = 'GET', body = '') =>
    new Promise<number>((resolve, reject) => {
      const headers = { host: apps, 'content-type': 'application/json' };
      const asked = request({ host: '127.0.0.1', port, path: target, method, headers }, (reply) => {
        // Drains the unread body, so that the connection is released; the status is enough.
        reply.resume();
        resolve(reply.statusCode!);
      });
      asked.on('error', reject).end(body);
    });

  // Asked directly, under another host than that of the apps, the market redirects. The redirect
  // isn't followed, so its target can be read.
  const elsewhere = await fetch(`${market.url}/market/run/pump-a/`, { redirect: 'manual' });
  assert.equal(elsewhere.headers.get('location'), `http://${apps}/market/run/pump-a/`);
  for (const target of ['/market/run/pump-a/', '/market/get/pump-a', '/market/dl/pump-a/1.0.0'])
    assert.ok((await ask(target)) < 400, target);
  // Besides the plain addresses, two start like a permitted path and climb out of it, one of them
  // with encoded dots and slash.
  const closed = [
    '/market/user/',
    '/market/run/../user/',
    '/market/run/%2e%2e%2fuser/',
    '/market/',
    '/data/admin/login',
  ];
  for (const target of closed) assert.equal(await ask(target), 404, target);
  // Name and password are right, so the 404 means that the address is closed and not that the
  // sign-in failed.
  const signIn = JSON.stringify({ username: 'li@example.com', password: PASSWORD });
  assert.equal(await ask(`${API}/users/login`, 'POST', signIn), 404);
});
