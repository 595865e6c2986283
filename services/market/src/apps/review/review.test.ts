/*
 * Pins down two rules of the review: how `requestedScopes` from a manifest becomes a list of
 * scopes, and which changes of status are allowed. Both are plain functions, checked against full
 * tables of expected results.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canTransition, normalizeScopes } from '../../review.ts';

test('a manifest names its data scopes in a list or in the short form', () => {
  const scope = { system: 'BAS', deviceType: 'pump', dataDomains: ['level'] };
  // `stations` is spelled out as undefined because the strict `deepEqual` tells a missing property
  // from an undefined one.
  const more = { lines: ['3'], stations: undefined };
  for (const [requested, scopes] of [
    [undefined, []],
    ['BAS', []],
    [[scope, { deviceType: 'pump' }, 'BAS', null], [scope]],
    [{}, [{ system: '*', deviceType: '*', dataDomains: ['*'], lines: undefined, stations: undefined }]],
    [
      { systems: ['BAS', 'FAS'], deviceTypes: 'pump', dataDomains: 'level', lines: ['3'] },
      ['BAS', 'FAS'].map((system) => ({ system, deviceType: 'pump', dataDomains: ['*'], ...more })),
    ],
  ] as const) {
    assert.deepEqual(normalizeScopes(requested), scopes);
  }
});

test('a version moves on through reviews alone', () => {
  // `constructor` is a name that plain objects inherit, so a bare lookup in a table of statuses
  // would find something there. Five statuses make 25 pairs, of which just five may pass.
  const statuses = ['dev', 'review', 'published', 'offline', 'constructor'];
  const moves = statuses.flatMap((from) =>
    statuses.filter((to) => canTransition(from, to)).map((to) => `${from} → ${to}`),
  );
  assert.deepEqual(moves, [
    'dev → review',
    'review → dev',
    'review → published',
    'published → offline',
    'offline → review',
  ]);
});
