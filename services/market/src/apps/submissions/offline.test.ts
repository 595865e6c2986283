/*
 * Checks which versions can be taken offline while a release is under way. releaseVersion calls
 * deployToEnv in the middle of its work, so the test tries takeOffline from there on each version
 * and notes the new status or the reason for the refusal.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Refusal } from '#common';
import type { PublicVm } from '#contracts/environments';
import { newVersion } from '#tests/market/versions';
import { tempDir } from '#tests/support';
import { setListing } from '../../listings.ts';
import { putArtifact } from '../../store.ts';
import type { Deployment } from '../release/deployment.ts';
import { releaseVersion } from '../release/release.ts';
import { takeOffline } from './offline.ts';

test('while an app is released, those versions stay that production gets or may return to', async (t) => {
  const dataRoot = tempDir(t);
  const versions = ['0.8.0', '0.9.0', '1.0.0', '1.1.0'];
  for (const version of versions)
    await putArtifact(dataRoot, newVersion({ version, status: 'published' }), Buffer.from('package'));
  await setListing(dataRoot, 'pump-a', { currentVersion: '1.0.0', state: 'listed' });
  const said: Record<string, string> = {};
  const deployment: Partial<Deployment> = {
    configured: true,
    // Production still runs 0.9.0 although 1.0.0 is listed, so the two are held for different
    // reasons.
    fetchProdEnvs: async () => [{ id: 'vm_1', status: 'running', appVersion: '0.9.0' } as PublicVm],
    async deployToEnv() {
      for (const version of versions) {
        const taken = takeOffline(dataRoot, 'pump-a', version, '');
        said[version] = await taken.then(
          ({ status }) => status!,
          ({ reason }: Refusal) => reason,
        );
      }
      return { ok: true };
    },
  };
  const parts = { settings: { dataRoot }, deployment: deployment as Deployment };
  await releaseVersion(parts, 'pump-a', { version: '1.1.0' }, { actor: 'anna', rollback: false });
  const pinned = 'release_pinned';
  // 0.8.0 is free to go. 0.9.0 is what production runs, 1.0.0 is the listed version and 1.1.0 is
  // the one being released.
  assert.deepEqual(said, { '0.8.0': 'offline', '0.9.0': pinned, '1.0.0': pinned, '1.1.0': pinned });
  // The hold ends with the release: 0.9.0, refused a moment ago, can now go.
  assert.equal((await takeOffline(dataRoot, 'pump-a', '0.9.0', '')).status, 'offline');
});
