/*
 * Pins down how `exceeds` orders versions: by number rather than by text, strictly higher, and
 * blind to suffixes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { exceeds } from './versions.ts';

test('a new version has to have higher numbers; what follows them says nothing', () => {
  const cases: [version: string, newest: string, higher: boolean][] = [
    ['1.0.1', '1.0.0', true],
    ['1.10.0', '1.9.9', true],
    ['2.0.0-rc1', '1.9.9', true],
    ['1.0.0', '1.0.0', false],
    ['1.0.1-rc2', '1.0.1-rc1', false],
    ['1.0.1+b', '1.0.1', false],
    ['0.9.9', '1.0.0', false],
  ];
  // The message names the pair, since one test runs through all cases.
  for (const [version, newest, higher] of cases) assert.equal(exceeds(version, newest), higher, `${version} ${newest}`);
});
