/*
 * Pins down the four version orders, the escaping of CSV cells and the escaping of HTML. The order
 * test lists versions from oldest to newest for each rule, so a change to a rule shows up as a
 * moved entry.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compareVersions, csvLine, escapeHtml, type VersionRule } from '#common';

test('each kind of package has its own order of versions', () => {
  const ascending: Record<VersionRule, string[]> = {
    numbers: ['0.9', '1.0.0', '1.0.0-1', '1.0.1-beta', '1.0.10'],
    semantic: ['0.9.9', '0.10.0', '1.0.0-dev.3', '1.0.0-rc', '1.0.0-rc.1', '1.0.0-rc.2', '1.0.0-rc.10', 'v1.0.0'],
    text: ['1.0.0', '1.0.0-rc.1', '1.0.0-rc.10', '1.0.0-rc.9', '1.0.0+rc.9', '1.2.9', '1.2.10'],
    stages: ['0.5.0-beta.3', '0.5.0-dev.2', '0.5.0-dev.10', '0.5.0-rc.1', '0.5.0', '0.5.1-dev.1', '0.10.0'],
  };
  for (const [rule, versions] of Object.entries(ascending)) {
    const order = compareVersions(rule as 'text');
    // The sort is stable, so two neighbours wrongly judged equal would stay reversed and fail
    // here.
    assert.deepEqual(versions.toReversed().sort(order), versions, rule);
    for (const version of versions) assert.equal(order(version, version), 0);
  }
  // The parts become 1, 0, 0, 0 and 1, 0; missing parts count as 0.
  assert.equal(compareVersions('numbers')('1.0.0-beta', '1.0'), 0);
  assert.equal(compareVersions('semantic')('1.2.3+b7', ' v1.2.3 '), 0);
  for (const text of ['', '1.2', '1.2.x']) assert.equal(compareVersions('semantic')(text, '1.0.0'), null);
});

test('cells of a table keep their borders, and run no formula where that is wanted', () => {
  const cells = [1, 'a,b', 'say "x"', 'two\nlines', null, undefined, { a: [1] }, false];
  assert.equal(csvLine(cells), '1,"a,b","say ""x""","two\nlines",,,"{""a"":[1]}",false');
  const typed = ['=1+1', '+86', '-x', '@a,b', -5, 'a=b'];
  assert.equal(csvLine(typed), '=1+1,+86,-x,"@a,b",-5,a=b');
  // Only texts that begin with a formula sign get the quote: the number -5 and `a=b` stay as they
  // are.
  assert.equal(csvLine(typed, { noFormulas: true }), `'=1+1,'+86,'-x,"'@a,b",-5,a=b`);
});

test('text stays text in a page', () => {
  assert.equal(escapeHtml(`<a href="x" title='y'>&`), '&lt;a href=&quot;x&quot; title=&#39;y&#39;&gt;&amp;');
  assert.deepEqual([null, undefined, 0].map(escapeHtml), ['', '', '0']);
});
