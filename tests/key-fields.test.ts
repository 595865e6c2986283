/*
 * Collects password inputs from the markup of pages and scripts, read as text, and requires each
 * to name `new-password` or `current-password`.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot } from '#common';

test('no browser puts a password that it keeps into a field for a key', () => {
  const places = '{apps/web/{pages,public},services/*/pages}/**/*.{ts,html}';
  const fields = fs
    .globSync(places, { cwd: codeRoot })
    .flatMap(
      (file) => fs.readFileSync(path.join(codeRoot, file), 'utf8').match(/<input[^>]*type="password"[^>]*>/g) ?? [],
    );
  // Without this, a glob that finds nothing would let the check below pass.
  assert.ok(fields.length > 0);
  // Browsers pass over `off` where a password can be typed.
  assert.deepEqual(
    fields.filter((field) => !/autocomplete="(new|current)-password"/.test(field)),
    [],
  );
});
