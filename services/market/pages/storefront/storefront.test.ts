/*
 * Checks what the storefront offers and where its links lead, without drawing anything. The first
 * two tests run made-up apps through the list functions, the others turn delivery fields and
 * capability ids into addresses and words. `app` fills in what the list functions need, so each
 * case states just the fields it is about.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PublicApp } from '#contracts/market-apps';
import { actionHref, actionLabel, capabilitySummary } from '../shared/ways.ts';
import { chipsOf, matching, type Sort, storeIn } from './apps.ts';

const other = { id: 'other', name: '其他' };
/**
 * Listed out of order on purpose, with two entries sharing order 2 so that the id has to decide
 * between them.
 */
const categories = [
  { id: 'b', name: '能源', order: 2 },
  { id: 'a', name: '设备运维', order: 2 },
  { id: 'first', name: '车站', order: 1 },
  { ...other, order: 99 },
];

function app(appId: string, given: Partial<PublicApp> = {}): PublicApp {
  const base = {
    appId,
    name: appId,
    description: '',
    publishedVersion: '1.0.0',
    category: other,
    versions: [],
    tags: [],
  };
  // The cast is needed because the base has only part of the fields; a test that reads others must
  // give them itself.
  return { ...base, ...given } as unknown as PublicApp;
}

test('only categories that lead to something are offered', () => {
  // Goes through `storeIn` as the page does, so the removal of unpublished apps is tested along
  // with the chips.
  const chips = (apps: PublicApp[], featuredAppIds: string[] = []) =>
    chipsOf(storeIn({ apps, categories, featuredAppIds })).map(({ id, name, count }) => `${id} ${name} ${count}`);
  assert.deepEqual(chips([app('x'), app('y')]), ['all 全部 2']);
  // The draft is on the recommended list, yet it yields no featured chip and isn't counted, as it
  // was dropped before counting.
  assert.deepEqual(chips([app('x'), app('draft', { publishedVersion: null })], ['draft']), ['all 全部 1']);
  const apps = [
    app('x', { category: { id: 'gone', name: '' } }),
    app('y', { category: { id: 'b', name: '能源' }, featured: true }),
    app('z', { category: { id: 'a', name: '设备运维' } }),
    app('w'),
  ];
  // `a` comes before `b` by id, `other` follows with order 99, and `gone` comes last because the
  // catalogue lacks it. Having no name, it shows its id.
  const all = ['all 全部 4', 'a 设备运维 1', 'b 能源 1', 'other 其他 1', 'gone gone 1'];
  // `y` carries the featured flag, but without recommended ids there is no such chip.
  assert.deepEqual(chips(apps), all);
  assert.deepEqual(chips(apps, ['y']), ['featured 推荐 1', ...all]);
});

test('apps are found by id, name, text and category, in the order asked for', () => {
  // The entry without a number counts as zero, so `downloads(7)` adds up to 8 and `downloads(1)`
  // to 2.
  const downloads = (count: number) => [{ downloads: count }, { downloads: 1 }, {}] as PublicApp['versions'];
  const apps = [
    app('pump', { name: '水泵', publishedAt: '2027-01-01', versions: downloads(1) }),
    app('fan', {
      name: '风机',
      publishedAt: '2027-01-03',
      versions: downloads(7),
      category: { id: 'a', name: '设备运维' },
    }),
    app('lift', {
      name: '电梯',
      publishedAt: null,
      versions: downloads(1),
      description: 'Near the PUMP',
      featured: true,
    }),
  ];
  // `pump` and `lift` tie at 2 downloads, so the Chinese name order puts `lift` first. Without a
  // date `lift` goes last under `recent`. The search for `Pump` finds one app by id and the other
  // by description, and the last row shows that category and search must both fit.
  const cases: [category: string, search: string, sort: Sort, found: string][] = [
    ['all', ' ', 'recent', 'fan pump lift'],
    ['all', '', 'name', 'lift fan pump'],
    ['all', '', 'downloads', 'fan lift pump'],
    ['all', ' Pump', 'recent', 'pump lift'],
    ['all', '运维', 'recent', 'fan'],
    ['featured', '', 'recent', 'lift'],
    ['a', '水泵', 'recent', ''],
  ];
  for (const [category, search, sort, found] of cases) {
    const ids = matching(apps, category, search, sort).map(({ appId }) => appId);
    assert.equal(ids.join(' '), found, `${category} ${search} ${sort}`);
  }
});

test('each kind of app has its way to the user', () => {
  const web = app('pump', { type: 'web', action: 'run', runPath: null });
  const download = { path: 'https://apps.example/market/get/pump', label: '下载 APK' } as PublicApp['download'];
  const phone = app('pump', { type: 'android', action: 'download', download });
  const program = app('pump', { type: 'cs', action: 'download', download: null });
  // An app that is run has one address, with or without a version.
  assert.deepEqual([actionHref(web), actionHref(web, '1.0.0')], ['/market/run/pump/', '/market/run/pump/']);
  // Without a version the given download path is used; with one the market's own path is built,
  // and the plus sign is encoded so that it survives in the address.
  assert.deepEqual([actionHref(phone), actionHref(phone, '1.0.0+b')], [download!.path, '/market/get/pump/1.0.0%2Bb']);
  // With no download given, both the address and the label fall back to defaults, the label by the
  // app's type.
  assert.deepEqual([actionHref(program), actionLabel(program)], ['/market/get/pump', '下载 Windows 版']);
});

test('what an app may do with data is said in words', () => {
  // An unknown id is shown as it is and listed as reading. `toString` also proves that inherited
  // object names aren't taken for entries of the table. Reads come before writes, whatever the
  // order asked.
  const cases: [requested: unknown, text: string][] = [
    [undefined, '未声明额外能力，以应用内实际功能为准。'],
    [['device.list', 'device.get_properties'], '可读取：设备清单、设备属性。数据范围以管理员授权为准。'],
    [['device.set_property', 'toString'], '可读取：toString；可写入：设备属性写入。数据范围以管理员授权为准。'],
    [['device.set_property'], '可写入：设备属性写入。数据范围以管理员授权为准。'],
  ];
  for (const [requested, text] of cases) assert.equal(capabilitySummary(requested), text);
});
