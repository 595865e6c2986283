/*
 * Walks the trial route of one app through a running market: two developers sign in, one publishes
 * two versions, and requests with various callers and versions follow. The steps share one market,
 * so their order counts: the refusals come first, then a trial version is set, read back through
 * the release route, and cleared twice.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { admin, cookieOf } from '#tests/market/market';
import { startProduction } from '#tests/market/production';
import { getListing } from '../../listings.ts';

const PUMP = '/market/api/v1/apps/pump';

test('an app’s developer offers one more version for trying out', async (t) => {
  const { market, publish } = await startProduction(t, { simulated: true });
  // Trades a person's headers for a developer session; the id is needed later as owner and in
  // `by`.
  const signedIn = async (email: string) => {
    const { headers } = await market.person(email, { market: 'developer' });
    const reply = await market.send('POST', '/market/api/v1/dev/sso', undefined, headers);
    return { id: reply.body.dev.id, cookie: cookieOf(reply) };
  };
  const [anna, ben] = [await signedIn('anna@example.com'), await signedIn('ben@example.com')];
  await publish('1.0.0', '', { ownerId: anna.id, status: 'dev' });
  await publish('1.1.0', '', { ownerId: anna.id, status: 'offline' });
  const trial = (method: string, version?: string, headers = anna.cookie, app = PUMP) =>
    market.send(method, `${app}/trial`, version && { version }, headers);
  // Each entry is awaited in turn. 1.1.0 exists but was published as offline, hence its 409, while
  // 1.0.0 in state dev is accepted below.
  const cases: [string, Awaited<ReturnType<typeof trial>>][] = [
    ['403 not_owner', await trial('POST', '1.0.0', ben.cookie)],
    ['401 unauthorized', await trial('POST', '1.0.0', {})],
    ['404 app_not_found', await trial('POST', '1.0.0', admin, '/market/api/v1/apps/none')],
    ['400 version_required', await trial('POST')],
    ['409 trial_not_allowed', await trial('POST', '1.1.0')],
    ['405 method_not_allowed', await trial('GET')],
  ];
  for (const [expected, { status, body }] of cases) assert.equal(`${status} ${body.error}`, expected);

  const { body } = await trial('POST', '1.0.0');
  assert.deepEqual([body.trial.version, body.trial.by], ['1.0.0', `dev:${anna.id}`]);
  assert.deepEqual((await market.get(`${PUMP}/release`)).body.trial, body.trial);
  assert.deepEqual((await trial('DELETE', undefined, admin)).body, {
    ok: true,
    appId: 'pump',
    cleared: true,
    trial: null,
  });
  // With no trial left this is no error, yet the ledger is written again: `updatedBy` ends as
  // trial:dev, not the administrator's trial:admin.
  assert.equal((await trial('DELETE')).body.cleared, false);
  const listing = getListing(market.dataRoot, 'pump');
  assert.deepEqual([listing?.state, listing?.trialVersion, listing?.updatedBy], ['unlisted', null, 'trial:dev']);
});
