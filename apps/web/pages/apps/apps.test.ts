/*
 * Checks the rules behind the list of apps and its cards: which apps are left out, which version a
 * card speaks of, what a rejection says, and when an app counts as reading data. The notice for a
 * blocked publication and the name given to a nameless app are covered too. Small builders make
 * apps, versions and statuses with just the fields a rule reads, so each case shows what decides
 * it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppListItem, MarketVersion } from '#contracts/apps';
import { declaresScopes, latestVersion, reviewNote } from './card-facts.ts';
import { sift } from './filters.ts';
import { noticeFor } from './publish/session-notice.ts';
import type { AppStatus } from './state.ts';
import { autoName } from './templates.ts';

/**
 * The moment this run started, in milliseconds, against which the apps' `updatedAt` is held.
 */
const START = 1_000_000;
const app = (name: string, about: Partial<AppListItem> = {}) => ({ name, updatedAt: START, ...about }) as AppListItem;

test('examples and apps of earlier runs are left out until they are asked for', () => {
  // Four seconds before the start still counts as this run, six seconds doesn't. `pump-Demo` is an
  // example by its name and `card` by its author, while `adopted` has the same author and yet
  // counts as the user's own.
  const apps = [
    app('own'),
    app('just-before', { updatedAt: START - 4000 }),
    app('old', { updatedAt: START - 6000 }),
    app('pump-Demo'),
    app('card', { manifest: { author: '模板库' } }),
    app('adopted', { manifest: { author: '模板库' }, adopted: { version: '0.0.1', rev: 1, at: null } }),
    app('old-example', { updatedAt: 0 }),
  ];
  // `hidden` holds the examples left out, then the earlier apps. In the first row these are
  // `pump-Demo`, `card` and `old-example`, then `old`; `old-example` is never counted as history
  // and needs both switches to be shown.
  const cases: [examples: boolean, history: boolean, names: string, hidden: [number, number]][] = [
    [false, false, 'own just-before adopted', [3, 1]],
    [true, false, 'own just-before pump-Demo card adopted', [0, 1]],
    [false, true, 'own just-before old adopted', [3, 0]],
    [true, true, 'own just-before old pump-Demo card adopted old-example', [0, 0]],
  ];
  for (const [examples, history, names, hidden] of cases) {
    const found = sift({ apps, startedAt: START }, { examples, history });
    assert.equal(found.apps.map(({ name }) => name).join(' '), names);
    assert.deepEqual([found.hidden.examples, found.hidden.history], hidden);
  }
  // With a start of 0 no app is from an earlier run, so all of them are found.
  assert.equal(sift({ apps, startedAt: 0 }, { examples: true, history: false }).apps.length, apps.length);
});

/**
 * Given a comment, the version gets an earlier review as well, so a test notices if the first is
 * read instead of the last.
 */
const version = (name: string, uploadedAt: string | null, comment?: string): MarketVersion => ({
  version: name,
  uploadedAt,
  status: 'dev',
  statusLabel: '',
  reviews: comment === undefined ? [] : [{ comment: '早先' }, { comment }],
});

const statusOf = (adopted: string, ...versions: MarketVersion[]): Partial<AppStatus> => ({
  local: { adopted: { version: adopted, rev: 1, at: null }, latestRev: 1 },
  market: { loggedIn: true, online: true, found: true, versions },
});

test('a card speaks of the adopted version, else of the one uploaded last, and cuts what its reviewer wrote', () => {
  const [first, last] = [version('0.0.1', '2026-01-01'), version('0.0.2', '2026-02-01')];
  // The adopted version wins although the other was uploaded later. When the market doesn't have
  // the adopted one, the latest upload is taken, and without any upload times the first in the
  // list.
  assert.equal(latestVersion(statusOf('0.0.1', last, first)), first);
  assert.equal(latestVersion(statusOf('0.0.3', first, last)), last);
  assert.equal(latestVersion(statusOf('0.0.3', version('a', null), version('b', null)))?.version, 'a');
  assert.equal(latestVersion({}), undefined);

  const note = (comment?: string) => reviewNote(statusOf('1', version('1', null, comment))).text;
  // 60 characters fit whole; the 61st is cut off and replaced by the ellipsis. A blank comment
  // counts as none.
  assert.equal(note('改'.repeat(60)), `审核退回：${'改'.repeat(60)}`);
  assert.equal(note('改'.repeat(61)), `审核退回：${'改'.repeat(60)}…`);
  for (const none of [' ', undefined]) assert.equal(note(none), '审核退回：请按上个版本的反馈修改后重新纳管提交');
});

test('an app reads data when its manifest names some', () => {
  // In a list, an entry counts by a filled `system` or `dataDomains`; a `deviceType` alone is not
  // enough, and `null` is passed over. An object counts as soon as it has a key.
  const cases: [scopes: unknown, declares: boolean][] = [
    [undefined, false],
    [[], false],
    [{}, false],
    [[{ deviceType: 'pump', dataDomains: [] }], false],
    [[null, { system: 'BAS' }], true],
    [{ systems: ['BAS'] }, true],
  ];
  for (const [requestedScopes, declares] of cases) {
    assert.equal(declaresScopes({ manifest: { requestedScopes } }), declares, JSON.stringify(requestedScopes));
  }
});

test('why nothing can be published is told in the page’s words where it has some', () => {
  assert.deepEqual(noticeFor('dev_rejected', '市场的话').remedies, ['switch', 'market']);
  assert.match(noticeFor('dev_rejected', '市场的话').text, /未通过/);
  // Every plain object inherits `toString`, so this code would find something in a careless
  // lookup; the market's own words are expected instead.
  assert.equal(noticeFor('toString', '市场的话').text, '市场的话');
  assert.match(noticeFor('odd', '').text, /稍后重试/);
});

test('an app without a name is called after its template and the time', () => {
  // Months count from 0 in `Date`, so 1 is February and the name ends in 02030905: month, day,
  // hour and minute, two digits each.
  assert.equal(autoName('pump-card', new Date(2026, 1, 3, 9, 5)), 'pump-card-02030905');
});
