/*
 * Runs a market and a gateway together and upgrades an installed app from one through the other.
 * The same upgrade is asked for three times: signed out, signed in without a grant, and with one.
 * The order matters, because each step removes the one obstacle that the previous answer named.
 */
import assert from 'node:assert/strict';
import { createPrivateKey } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { buildZip, generateKeyPair, signBytes } from '#artifact';
import { startGateway } from '#tests/gateway';
import { API, startMarket } from '#tests/market/market';
import { store } from '#tests/market/versions';
import { tempDir } from '#tests/support';
import * as users from '../../users.ts';

test('a desktop client upgrades an app from the market once its user was granted it', async (t) => {
  const market = await startMarket(t, { MARKET_DOWNLOAD_POLICY: 'users' });
  const keys = generateKeyPair();
  // The gateway gets the public key alone; the package is signed with the private one, over
  // exactly the bytes that are stored.
  const trust = path.join(tempDir(t), 'trust.pem');
  fs.writeFileSync(trust, keys.publicPem);
  const about = { appId: 'pump-a', name: '水泵', version: '1.1.0', type: 'harmony', requestedCapabilities: [] };
  const files = { 'manifest.json': JSON.stringify(about), 'Pump.ets': 'new' };
  const packed = buildZip(Object.entries(files).map(([name, text]) => ({ name, data: Buffer.from(text) })));
  const signatureB64 = signBytes(createPrivateKey(keys.privatePem), packed);
  await store(market, { version: '1.1.0', type: 'harmony', manifest: about, trusted: true, signatureB64 }, packed);

  const gateway = await startGateway(t, { MARKET_BASE: market.url, APP_UPDATE_TRUST_PUB: trust });
  // The installed copy says 1.0.0, so the 1.1.0 of the market is an upgrade.
  const folder = path.join(gateway.workspace, 'apps/pump');
  fs.mkdirSync(folder, { recursive: true });
  fs.writeFileSync(path.join(folder, 'app.json'), JSON.stringify({ appId: 'pump-a', version: '1.0.0' }));
  const upgrade = async () => (await gateway.send('POST', '/apps/pump/upgrade', {})).body.data;
  assert.equal((await upgrade()).reason, 'download_http_401');

  const { user, headers } = await market.person('li@example.com');
  // The market hands its signed-in user a code, which the callback of the gateway takes. The
  // change from 401 to 403 shows that the gateway now asks as that user.
  const { body } = await market.send('POST', `${API}/sso/code`, {}, headers);
  await gateway.get(`/auth/market-callback?code=${body.code}`);
  assert.equal((await upgrade()).reason, 'download_http_403');
  // The grant works at once, without a new sign-in. The two files are manifest.json and Pump.ets.
  await users.setGrants(market.dataRoot, user.id, { appIds: ['pump-a'] });
  assert.partialDeepStrictEqual(await upgrade(), { ok: true, fromVersion: '1.0.0', toVersion: '1.1.0', files: 2 });
  assert.equal(fs.readFileSync(path.join(folder, 'Pump.ets'), 'utf8'), 'new');
});
