/*
 * Asks a running gateway for its update view while a local feed double answers. The steps share
 * that feed and the install folder, so their order counts: a good answer first, then the feed
 * turned to status 500, and last a config that switches checks off.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { startUpstream } from '#tests/doubles/upstream';
import { startGateway } from '#tests/gateway';

test('the update card shows a verdict, a failure, or that checks are switched off', async (t) => {
  const feed = await startUpstream(t, { 'GET /check': { body: { latest: { version: '2.0.0' } } } });
  const gateway = await startGateway(t, { DAVUDOV_UPDATE_FEED: `${feed.url}/check; http://far.example/` });
  // The byte order mark in front must not keep the version from being read.
  fs.writeFileSync(path.join(gateway.install, 'version.json'), '\uFEFF{"version":"1.4.0"}');
  const view = async (query = '') => (await gateway.get(`/update/check${query}`)).body.data;

  const found = await view();
  assert.deepEqual([found.state, found.current, found.latest.version], ['available', '1.4.0', '2.0.0']);
  assert.deepEqual(found.rejected, [{ feed: 'http://far.example/', reason: 'insecure_url' }]);
  assert.equal((await view('?current=2.0.0&platform=win-arm64')).state, 'up_to_date');
  assert.equal(feed.requests.at(-1)?.query.platform, 'win-arm64');
  feed.replies['GET /check'] = { status: 500 };
  const failed = await view();
  assert.deepEqual([failed.state, failed.error.kind, failed.latest], ['failed', 'http', null]);

  fs.mkdirSync(path.join(gateway.install, 'config'));
  fs.writeFileSync(path.join(gateway.install, 'config/update.json'), '{"enabled":false}');
  // Taken before the last call; an equal count afterwards proves that no feed was asked.
  const asked = feed.requests.length;
  assert.deepEqual([(await view()).state, feed.requests.length], ['idle', asked]);
});
