/*
 * Checks the rules for what should be online, without any market or service running. Each row of
 * the first table pairs a summary built by summaryOf with a listing, environments and a
 * completeness, and decideAutoFollow's answer is squeezed into one string. The second table does
 * the same for versionStateOf, on which the approval half of those rules rests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ReviewRecord, VersionMeta } from '#contracts/market-apps';
import type { Listing } from '#contracts/market-releases';
import { newVersion } from '#tests/market/versions';
import { summaryOf } from '../store/summaries.ts';
import { decideAutoFollow, type FollowedEnv, versionStateOf } from './auto-follow.ts';

const versions = (...metas: Partial<VersionMeta>[]) => summaryOf('pump-a', metas.map(newVersion));

test('what is online follows production once the newest version is approved there', () => {
  const published = { version: '1.1.0', status: 'published' } as const;
  const app = versions(published, { status: 'published' });
  const waiting = versions({ version: '1.1.0', status: 'review' }, { status: 'published' });
  const pages = versions({ ...published, artifactFormat: 'webzip' });
  const link = versions({ ...published, manifest: { type: 'external' } });
  const prod = (appVersion: string, more = {}): FollowedEnv => {
    return { appId: 'pump-a', envType: 'prod', status: 'running', appVersion, ...more };
  };
  // Has no type, so it never counts as production. Beside a real one it is ignored; alone it turns
  // the reason from no_prod_env into env_type_unclassified.
  const untyped = prod('1.1.0', { envType: null });
  // Columns: name, app, version online, environments, completeness, expected outcome. Completeness
  // holds back a step forward but not a step back: at 80 per cent 1.1.0 stays off, while at 40 per
  // cent production's return to 1.0.0 is still followed. A null list means the environments
  // couldn't be read, which differs from finding none.
  const cases: [string, typeof app, string | null, FollowedEnv[] | null, number, string][] = [
    ['production runs it', app, '1.0.0', [untyped, prod('1.1.0')], 100, '1.1.0 approved_and_prod_deployed'],
    ['people can’t read what it is', app, '1.0.0', [prod('1.1.0')], 80, 'stays listing_incomplete'],
    ['production went back', app, '1.1.0', [prod('1.0.0')], 40, '1.0.0 prod_rollback'],
    ['production went back during a review', waiting, '1.1.0', [prod('1.0.0')], 100, '1.0.0 prod_rollback'],
    ['production can’t run what is online', pages, '1.1.0', [prod('1.0.0')], 100, 'stays prod_not_deployed'],
    [
      'the first production environment decides',
      app,
      '1.0.0',
      [prod('1.0.0'), prod('1.1.0')],
      100,
      'stays prod_not_deployed',
    ],
    ['it waits for its review', waiting, '1.0.0', [prod('1.0.0')], 100, 'stays version_not_approved'],
    ['production is stopped', app, '1.0.0', [prod('1.1.0', { status: 'stopped' })], 100, 'stays prod_not_running'],
    ['there is only another app’s', app, '1.0.0', [prod('1.1.0', { appId: 'b' })], 100, 'stays no_prod_env'],
    ['nobody has said what it is for', app, '1.0.0', [untyped], 100, 'stays env_type_unclassified'],
    ['nobody can tell', app, '1.0.0', null, 100, 'stays env_unreachable'],
    ['a link runs nowhere', link, null, null, 100, '1.1.0 external_ready'],
    ['a link goes on by a release alone', link, '1.0.0', null, 100, '1.0.0 external_ready'],
  ];
  for (const [name, app, currentVersion, envVms, completeness, expected] of cases) {
    const listing = { currentVersion } as Listing;
    // A bare currentVersion is enough of a listing, being the one field that decideAutoFollow
    // reads from it.
    const { eligible, targetVersion, reason } = decideAutoFollow({ app, listing, envVms, completeness });
    assert.equal(`${eligible ? targetVersion : 'stays'} ${reason}`, expected, name);
    // A refusal must still name the present version, so that a caller who applies targetVersion
    // regardless changes nothing.
    if (!eligible) assert.equal(targetVersion, currentVersion, name);
  }
});

test('the last decision tells a version that was turned down from a fresh upload', () => {
  const review = (action: ReviewRecord['action']) => ({ action, at: '', by: '', comment: '' });
  // Submitting is no decision: after submit, reject, submit the last decision is still the reject.
  // An offline version counts as approved if it has a publishing date, since it got through once.
  const cases: [Partial<VersionMeta>, string][] = [
    [{}, 'uploaded'],
    [{ reviews: ['submit', 'reject', 'submit'].map((action) => review(action as 'submit')) }, 'rejected'],
    [{ reviews: [review('reject'), review('approve')] }, 'uploaded'],
    [{ status: 'offline' }, 'rejected'],
    [{ status: 'offline', publishedAt: '2027-01-01' }, 'approved'],
  ];
  for (const [meta, expected] of cases) assert.equal(versionStateOf(versions(meta).versions[0]), expected);
  assert.equal(versionStateOf(undefined), null);
});
