/*
 * Reads the settings page and `variables.ts` as plain text and fails with the list of upper-case
 * names that the page lacks.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot } from '#common';

test('whoever runs the client finds every variable of the gateway on one page', () => {
  const page = fs.readFileSync(path.join(codeRoot, 'docs/client-settings.md'), 'utf8');
  const source = fs.readFileSync(path.join(import.meta.dirname, 'variables.ts'), 'utf8');
  const names = new Set(source.match(/\b[A-Z]+(_[A-Z]+)+\b/g));
  // Without this a pattern that matched nothing would pass below.
  assert.ok(names.size > 30);
  assert.deepEqual(
    [...names].filter((name) => !page.includes(`\`${name}`)),
    [],
  );
});
