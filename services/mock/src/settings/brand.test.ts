/*
 * Starts a gateway with an administrator token and posts brands to it: first without a matching
 * admin header, then with a malformed colour, then correctly. The order matters, since the missing
 * file is only proof of the refusals as long as no save has succeeded.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { startGateway } from '#tests/gateway';

test('everybody sees the brand, and administrators change it', async (t) => {
  const gateway = await startGateway(t, { DATA_AUTH_ADMIN_TOKEN: 'owner' });
  const file = path.join(gateway.install, 'config', 'brand.json');
  const save = (brand: object, headers = {}) => gateway.send('POST', '/config/brand', brand, headers);
  const admin = { 'x-data-auth-admin': 'owner' };
  for (const headers of [{}, { 'x-data-auth-admin': 'own' }, { 'x-davudov-token': 'guess' }]) {
    assert.deepEqual(await save({ name: 'Lumora' }, headers), {
      status: 403,
      body: { code: 4403, reason: 'admin_required', message: '需要管理员身份' },
    });
  }
  assert.deepEqual(await save({ primary: '#123' }, admin), {
    status: 400,
    body: {
      code: 4400,
      reason: 'bad_brand',
      message: '品牌配置不合法',
      details: ['primary 必须是 #RRGGBB：#123'],
    },
  });
  // Both kinds of refusal have to come before anything is written.
  assert.ok(!fs.existsSync(file));
  const { saved, ...stored } = (await save({ name: 'Lumora' }, admin)).body.data;
  assert.equal(saved, true);
  // A reader with an unknown app token gets the very brand that the save returned.
  const { data: brand } = (await gateway.get('/brand', { authorization: 'AppToken unknown' })).body;
  assert.deepEqual(stored, { file, brand });
  assert.deepEqual([brand.marketTitle, brand.source], ['Lumora', file]);
});
