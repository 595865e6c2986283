/*
 * Checks the release note parsers on literal texts and on the documents shipped with the code,
 * then the about page through a running gateway. The page test is one sequence: it rewrites
 * version.json in the gateway's install folder, asks for /about, and compares the upgrade log that
 * these requests leave behind. Its later steps build on the log of the earlier ones, so their
 * order matters.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot } from '#common';
import { startGateway } from '#tests/gateway';
import { setEnv } from '#tests/support';
import { parseChangelog, parseHistory } from './release-notes.ts';
import { noteVersion, readUpgrades } from './upgrades.ts';

test('release notes are read by version, whatever the form of their headings', () => {
  // The heading without a version is dropped, and 0.10.0 must sort above 0.9.9, which a comparison
  // as plain text would reverse. The two headings for 0.6.1 become one entry, while 0.6.1-rc.1
  // stays a version of its own below it.
  const text = `# Changes
## 未发布
- later
## 0.9.9 — 2026-03-01 | 修复（二期）
- b
### 细节
- c
## v0.10.0 — 2026-05-01（首个公开版本（一期））\r
- a\r
## 0.6.1-rc.1
## 0.6.1（2026-01-02）
one
## 0.6.1 补丁
two
`;
  assert.deepEqual(parseChangelog(text), [
    { version: '0.10.0', date: '2026-05-01', title: '首个公开版本（一期）', body: '- a' },
    { version: '0.9.9', date: '2026-03-01', title: '修复（二期）', body: '- b\n### 细节\n- c' },
    { version: '0.6.1', date: '2026-01-02', title: '补丁', body: 'one\n\n### 补丁\ntwo' },
    { version: '0.6.1-rc.1', date: '', title: '', body: '' },
  ]);
  assert.deepEqual(parseChangelog(''), []);
});

test('the development history puts dated entries first, newest at the top', () => {
  const entries = parseHistory('## 约定\nx\n## 2026-01-01 起步\n## 2026-02-01 — 平台\ny');
  assert.deepEqual(entries, [
    { date: '2026-02-01', title: '平台', body: 'y' },
    { date: '2026-01-01', title: '起步', body: '' },
    { date: '', title: '约定', body: 'x' },
  ]);
});

test('the client comes with the notes of its own version, and with its history', () => {
  const text = (...parts: string[]) => fs.readFileSync(path.join(codeRoot, ...parts), 'utf8');
  const { version } = JSON.parse(text('version.json'));
  // Raising the version without adding its change log entry fails here, since the newest entry
  // must carry the number in version.json.
  assert.equal(parseChangelog(text('CHANGELOG.md'))[0]?.version, version);
  assert.ok(parseHistory(text('docs', '研发历程.md')).length);
});

test('the about page keeps the log of upgrades', async (t) => {
  const gateway = await startGateway(t);
  const log = path.join(gateway.install, 'var/version-history.json');
  const install = (build: string) => fs.writeFileSync(path.join(gateway.install, 'version.json'), build);
  const about = async () => (await gateway.get('/about')).body.data;
  const steps = (info: { upgrades: { from: string | null; to: string }[] }) =>
    info.upgrades.map(({ from, to }) => [from, to]);

  install('\uFEFF{"version":"1.0.0","builtAt":"2026-01-01T08:00:00","hostRuntime":"host-1"}');
  const first = await about();
  assert.deepEqual(
    [first.name, first.version, first.hostRuntime, first.changelog, first.homepage],
    ['Tarnello', '1.0.0', 'host-1', [], ''], // no page is linked to that nobody has set up
  );
  assert.deepEqual(steps(first), [[null, '1.0.0']]);
  install('{"version":"1.1.0"}');
  // The first request records the move to 1.1.0; the second must add nothing, so two entries are
  // expected below.
  await about();
  const second = await about();
  const upgrades = [
    ['1.0.0', '1.1.0'],
    [null, '1.0.0'],
  ];
  assert.deepEqual(steps(second), upgrades);
  assert.deepEqual([second.firstSeenAt, second.lastUpgradeAt], [first.upgrades[0].at, second.upgrades[0].at]);

  // A log cut off in the middle of a record is set aside under a new name, and the history starts
  // again at the running version, with null as its from.
  fs.writeFileSync(log, '[{"to":"1.0.0"');
  assert.deepEqual(steps(await about()), [[null, '1.1.0']]);
  assert.ok(fs.readdirSync(path.dirname(log)).some((name) => name.startsWith('version-history.json.damaged-')));

  setEnv(t, { DAVUDOV_VERSION_HISTORY: path.join(log, 'history.json') }); // below a file there are no others
  noteVersion({ version: '1.0.0', builtAt: null }); // a log that cannot be written costs its record alone
  assert.deepEqual(readUpgrades(), []);
});
