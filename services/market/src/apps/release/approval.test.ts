/*
 * Calls `afterApproval` on two published versions under different settings, from the default that
 * deploys nothing to a named environment that receives the version.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startProduction } from '#tests/market/production';
import { createParts } from '../../parts.ts';
import { readSettings } from '../../settings.ts';
import { readMeta } from '../../store.ts';
import { afterApproval } from './approval.ts';

test('an approval deploys only where the market is set to do so', async (t) => {
  const { market, environments, publish, produce } = await startProduction(t, { simulated: true });
  await publish('1.0.0');
  await publish('1.1.0', '', { artifactFormat: 'raw' });
  const env = { MARKET_DATA: market.dataRoot, MARKET_ENV_BASE: environments.url, MARKET_ENV_TOKEN: 'env-token' };
  // Builds the parts and reads the version record anew for each call, so no call works with the
  // settings or the record of an earlier one.
  const approve = async (version: string, more = {}) => {
    const meta = await readMeta(market.dataRoot, 'pump', version);
    return afterApproval(createParts(readSettings({ ...env, ...more })), meta!);
  };
  assert.deepEqual(await approve('1.0.0'), { skipped: true, reason: 'explicit_release_required' });
  const auto = { MARKET_ENV_AUTO_RELEASE: '1' };
  assert.deepEqual(await approve('1.0.0', auto), { skipped: true, reason: 'env_not_configured' });
  // No environment is named here either, yet the format is the reason given, because
  // `skipReasonOf` is asked first.
  assert.deepEqual(await approve('1.1.0', auto), { skipped: true, reason: 'native_artifact' });
  const { ok, status } = await approve('1.0.0', { ...auto, MARKET_ENV_VM: await produce('东') });
  assert.deepEqual([ok, status], [true, 200]);
  // The result isn't just returned: `noteDeployment` has also written it into the version's
  // record.
  assert.equal((await readMeta(market.dataRoot, 'pump', '1.0.0'))?.envDeploy?.ok, true);
});
