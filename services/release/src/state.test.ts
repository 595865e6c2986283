/*
 * Pins down the rules for versions and for the steps of a release, without a service or files:
 * order and form of versions, numbering of candidates, and what stands against an upload or an
 * approval. The validators return lists of objections, so most tests compare codes; an empty list
 * means the step may be taken.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ClientRelease } from '#contracts/releases';
import { GATES, nextVersionFor, type Objection, stageOf, validateApprove, validateUpload } from './state.ts';
import { baseVersion, compareVersion, isValidPlatform, isValidVersion } from './store.ts';

const codes = (objections: Objection[]) => objections.map(({ code }) => code);

/**
 * Builds ledger entries with just the fields these rules need; the base is derived from the
 * version, and the platform is win-x64 unless given.
 */
function known(...entries: [version: string, status: ClientRelease['status'], platform?: string][]) {
  return entries.map(([version, status, platform = 'win-x64']) => ({
    version,
    base: baseVersion(version),
    status,
    platform,
  }));
}

test('versions have one form and one order', () => {
  // Words before the release sort alphabetically, numbers by value (dev.2 before dev.10), and the
  // plain version follows all its own pre-releases. The list is reversed before sorting, so the
  // comparison has to do the work.
  const order = ['0.5.0-beta.3', '0.5.0-dev.2', '0.5.0-dev.10', '0.5.0-rc.1', '0.5.0', '0.5.1-dev.1', '0.10.0'];
  assert.deepEqual([...order].reverse().sort(compareVersion), order);
  assert.ok(compareVersion('1.2', '1.2.0') < 0);
  const refused = ['v1.2.3', '1.2', '1.2.3+b1', '1.2.3-', '../1.2.3', '1.2.3-a/b', '1.2.3\n', ''];
  assert.deepEqual(refused.filter(isValidVersion), []);
  assert.deepEqual(['win-x64', 'harmony'].map(isValidPlatform), [true, true]);
  assert.deepEqual(['w', 'Win', '6x', 'a'.repeat(25)].filter(isValidPlatform), []);
  assert.deepEqual(['1.2.3-hotfix-dev.4', '0.5.0-rc.1', '0.5.0', '0.5.0-beta.1'].map(stageOf), [
    'dev',
    'review',
    'published',
    'unknown',
  ]);
});

test('a candidate gets the next number of its line, whatever else stands there', () => {
  // The highest number plus one gives rc.4, and the gap at rc.2 isn't filled. rc.x has no number,
  // and 0.5.01 merely begins like 0.5.0; counting its rc.7 would give rc.8.
  const releases = known(
    ['0.5.0-rc.1', 'review'],
    ['0.5.0-rc.3', 'review'],
    ['0.5.0-rc.x', 'review'],
    ['0.5.01-rc.7', 'review'],
  );
  assert.equal(nextVersionFor('0.5.0', releases, 'rc'), '0.5.0-rc.4');
  assert.equal(nextVersionFor('0.6.0', releases, 'rc'), '0.6.0-rc.1');
});

test('an upload may not touch what people review or use', () => {
  const releases = known(
    ['0.5.0', 'published'],
    ['0.6.0', 'offline'],
    ['0.7.0-dev.1', 'dev'],
    ['0.7.0-dev.9', 'review'],
  );
  // A line that was taken offline accepts development builds again, and a build still in dev may
  // be uploaded anew for the same platform. One under review is locked.
  const cases: [version: string, platform: string, codes: string[]][] = [
    ['0.5.0-rc.2', 'win-x64', ['version_not_dev', 'line_already_released']],
    ['0.6.0-dev.3', 'win-x64', []],
    ['0.7.0-dev.1', 'win-x64', []],
    ['0.7.0-dev.1', 'harmony', ['platform_mismatch']],
    ['0.7.0-dev.9', 'win-x64', ['version_locked']],
  ];
  for (const [version, platform, expected] of cases) {
    assert.deepEqual(codes(validateUpload({ version, platform, releases })), expected, version);
  }
  const [, objection] = validateUpload({ version: '0.5.0-rc.2', releases });
  assert.equal(objection?.message, '0.5.0 已经发布过；修复请升版本线（例如 0.5.1-dev.1）');
});

test('only a plain yes passes a gate', () => {
  const rec = { version: '0.5.0-rc.1', base: '0.5.0', status: 'review' } as const;
  // Only install passes: the string 'true' isn't the boolean, "other" is no gate, and the
  // remaining three are missing. That leaves four of five gates open, and the blank reviewer
  // counts as none.
  const gates = { install: { pass: true }, security: { pass: 'true' }, other: { pass: true } };
  const objections = validateApprove({ rec, gates, reviewer: ' ', releases: [] });
  assert.deepEqual(codes(objections), ['reviewer_required', ...Array(4).fill('gate_not_passed')]);
  assert.equal(objections[1]?.message, '第 2 关「安全」未通过');
  // Taken from GATES itself, so this approval stays complete if a gate is added.
  const all = Object.fromEntries(GATES.map(({ id }) => [id, { pass: true }]));
  const approve = (more: object) =>
    codes(validateApprove({ rec, gates: all, reviewer: 'lead', releases: [], ...more }));
  assert.deepEqual(approve({}), []);
  // The target version counts as taken even though it is offline and for another platform.
  assert.deepEqual(approve({ releases: known(['0.5.0', 'offline', 'harmony']) }), ['target_exists']);
  assert.deepEqual(approve({ rec: { ...rec, overwrittenBy: '0.5.0-dev.2' } }), ['installer_overwritten']);
});
