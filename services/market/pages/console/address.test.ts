/*
 * Checks how `currentAddress` rewrites an app's own address: the tab defaults to `overview`, other
 * parameters stay in front, an id that can't be decoded is taken literally, and other addresses
 * come back unchanged.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { currentAddress } from './address.ts';

test('an app’s own address opens it in the list', () => {
  const cases: [given: string, shown: string][] = [
    ['#/apps/pump-a', '#/apps?open=pump-a&tab=overview'],
    ['#/apps/pump-a?tab=versions', '#/apps?open=pump-a&tab=versions'],
    ['#/apps/a%2Fb/?q=x', '#/apps?q=x&open=a%2Fb&tab=overview'],
    ['#/apps/%zz', '#/apps?open=%25zz&tab=overview'],
    ['#/apps?open=pump-a', '#/apps?open=pump-a'],
    ['#/users/pump-a', '#/users/pump-a'],
    ['', ''],
  ];
  for (const [given, shown] of cases) assert.equal(currentAddress(given), shown);
});
