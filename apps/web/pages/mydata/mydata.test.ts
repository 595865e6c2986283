/*
 * Tests the page's logic without a browser: key answers become assets, assets become groups, texts
 * and sample calls, requests become one list, and ticked catalog entries become scopes or words.
 * The tests feed plain objects to the functions and compare short texts made from the results.
 * Most of these functions depend on their arguments alone; the request list reads the shared
 * `state`, which is why that is reset after each test. The fixtures are cast, as they hold just
 * the fields that the code under test reads.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import type { AppKeyState, DataKeyStatus } from '#contracts/app-keys';
import type { AppListItem } from '#contracts/apps';
import type { CatalogNode } from '#contracts/catalog-views';
import type { DataRequest } from '#contracts/data-service';
import { buildScopes } from '../cards/data-words.ts';
import { catalogAssets, categoryOf, filteredCatalogAssets } from './apply/assets.ts';
import { validate } from './apply/check.ts';
import { refusalOf } from './apply/refusals.ts';
import { callExample } from './assets/call-example.ts';
import { assetGroups, groupStatusText } from './assets/groups.ts';
import { rowExpiry, rowLastUsed, userAssets } from './assets/rows.ts';
import { appDataOf, unconfirmed } from './loading/app-data.ts';
import type { AppAsset, RequestRow } from './records.ts';
import { allRequestRows, dropSyncedLocalRequests } from './requests/rows.ts';
import { state } from './state.ts';

const APP = { name: 'pump', appId: 'pump-a', manifest: { name: '水泵' } } as unknown as AppListItem;
const SCOPE = { system: 'BAS', deviceType: 'pump', dataDomains: ['runStatus', 'level'] };
const PAST = '2020-01-01T00:00:00Z';

// `state` belongs to the module and outlives a test, so rows left in it would show up in the next
// one.
afterEach(() => Object.assign(state, { userRequests: [], localRequests: [], appData: new Map(), catalog: undefined }));

/**
 * `more` is spread last and so replaces the defaults: `key: null` takes away the key that is
 * otherwise there.
 */
const told = (status: AppKeyState, more: object = {}) =>
  ({
    status,
    key: { dataScopes: [SCOPE] },
    request: null,
    requests: [],
    warnings: [],
    ...more,
  }) as unknown as DataKeyStatus;

test('an app’s key becomes the data that it opens, in the state that was confirmed', () => {
  // The request names FAS and the default key BAS, so the system in a result shows which of the
  // two it was read from.
  const asked = { request: { dataScopes: [{ ...SCOPE, system: 'FAS' }], days: 90 }, key: null };
  // Each case is an answer and the rows expected from it; a case without rows expects no assets.
  // The date `soon` can't be parsed and must not count as past, and a scope with an empty domain
  // list must vanish.
  const cases: [DataKeyStatus, ...rows: string[]][] = [
    [told('approved'), 'BAS active'],
    [told('approved', { key: { dataScopes: [SCOPE], expiresAt: PAST } }), 'BAS expired'],
    [told('approved', { key: { dataScopes: [SCOPE], expiresAt: 'soon' } }), 'BAS active'],
    [told('approved', { key: null, grant: { dataScopes: [SCOPE, SCOPE] } }), 'BAS active', 'BAS active'],
    [told('approved', { key: { dataScopes: [{ system: 'BAS', dataDomains: [] }] } })],
    [told('inherited'), 'BAS active'],
    [told('pending', asked), 'FAS pending'],
    [told('revoked', asked), 'FAS revoked'],
    [told('unknown'), 'BAS unknown'],
    [told('none')],
    [told('rejected')],
  ];
  for (const [answer, ...rows] of cases) {
    const { assets } = appDataOf(APP, answer);
    assert.deepEqual(
      assets.map(({ system, status }) => `${system} ${status}`),
      rows,
      answer.status,
    );
  }
  // Of the 100 characters in the message, 60 remain, with no mark for the cut.
  const long = unconfirmed(APP, { status: 500, message: '错'.repeat(100) } as Parameters<typeof unconfirmed>[1]);
  assert.equal(long.warnings[0]!.message, `应用「水泵」的数据授权暂时无法确认（HTTP 500：${'错'.repeat(60)}）。`);
});

const asset = (part: Partial<AppAsset>): AppAsset => ({
  kind: 'app',
  id: 'a',
  appId: 'pump-a',
  appName: '水泵',
  sourceText: '',
  system: 'BAS',
  deviceType: 'pump',
  domains: ['level'],
  status: 'active',
  expiresAt: null,
  days: null,
  lastUsedAt: null,
  usageNodes: [],
  ...part,
});

test('assets are grouped by system, and what can be used comes first', () => {
  // The blank system joins `*`, which then has two active rows against one in BAS and must still
  // come last. In BAS the active row 5 overtakes the pending row 4; rows 1 and 2 have the same
  // status and title, so their ids decide.
  const rows = [
    asset({ system: '*', id: '1' }),
    asset({ system: '', id: '2' }),
    asset({ system: 'FAS', id: '3', status: 'revoked' }),
    asset({ system: 'BAS', id: '4', status: 'pending', domains: ['attributes'] }),
    asset({ system: 'BAS', id: '5' }),
  ];
  const groups = assetGroups(rows);
  assert.deepEqual(
    groups.map(({ name, rows }) => [name, ...rows.map(({ id }) => id)]),
    [
      ['楼宇自动化', '5', '4'],
      ['火灾报警', '3'],
      ['全部系统', '1', '2'],
    ],
  );
  assert.equal(groupStatusText(groups[0]!), '生效 1 · 待审批 1');

  const node = { system: '*', deviceType: 'pump', dataDomain: 'level', calls: 2, denied: 0, granted: true };
  // Both nodes have 2 calls, but the second is about `fault`, which the row doesn't hold, so the
  // sum is 2 and not 4.
  const used = { lastUsedAt: '2026-05-01T08:00:00', usageNodes: [node, { ...node, dataDomain: 'fault' }] };
  assert.equal(rowLastUsed(asset(used)), '2 次 · 2026-05-01 08:00');
  // The app was used, yet no node fits `runStatus`, so a dash stands there instead of a time.
  assert.equal(rowLastUsed(asset({ ...used, domains: ['runStatus'] })), '—');
  // One row for each way an app's expiry is worded: no date, days asked for while pending, and a
  // date.
  assert.deepEqual(
    [asset({}), asset({ status: 'pending', days: 30 }), asset({ expiresAt: '2026-05-01T08:00:00' })].map(rowExpiry),
    ['长期有效（以审批单为准）', '30 天（申请）', '2026-05-01 到期'],
  );
});

test('the example asks for what was granted', () => {
  const request = { id: 'r', system: 'BAS', category: '泵房液位', status: 'approved', days: 30 } as DataRequest;
  // The rejected copy is filtered out, and the approved one is the row taken here.
  const [own] = userAssets([request, { ...request, status: 'rejected' }]);
  // 泵房液位 is guessed as `level`, which has no capability of its own and falls back to the
  // properties call. The control row must carry the extra comment on writes, and the device list
  // takes a system instead of a device.
  const cases: [Parameters<typeof callExample>[0], RegExp][] = [
    [own!, /^# 授权范围：楼宇自动化 \/ 本人申请范围\nPOST \/data\/v1\/capabilities\/device\.get_properties\/invoke\n/],
    [asset({ domains: ['control'] }), /\n# 写操作仍需能力闸门审批与审计\nPOST .*set_property/],
    [asset({ domains: ['deviceCatalog'] }), /device\.list\/invoke\n\{ "systemCode": "BAS" \}$/],
  ];
  for (const [row, expected] of cases) assert.match(callExample(row), expected);
});

test('requests stand in one list, newest first, and each of them once', () => {
  // The times are set so that order and origin both show: the user's request is at 10:00, the
  // app's at 11:00, and the local copies two hours after the first, at 12:00.
  const at = Date.parse('2026-05-01T10:00:00Z');
  const own = { id: 'own', system: '', category: '', status: 'pending', at } as DataRequest;
  const request = {
    id: 'app',
    createdAt: '2026-05-01T11:00:00Z',
    dataScopes: [SCOPE, { system: 'FAS' }],
    appId: 'pump-a',
  };
  state.userRequests = [own];
  state.appData.set('pump', appDataOf(APP, told('none', { requests: [request] })));
  // `own` exists on the server too. If its local copy won, it would stand at 12:00 near the top;
  // expected at the end, it proves that the server's row is the one kept.
  state.localRequests = ['own', 'new'].map((id) => ({ id, at: at + 7_200_000 }) as RequestRow);
  assert.deepEqual(
    allRequestRows().map(({ id, assetsText }) => [id, assetsText]),
    [
      ['new', undefined],
      ['app', '楼宇自动化 · 潜污泵 · 运行状态、水位/液位；火灾报警 · 全部设备类型 · —'],
      ['own', '全部系统 · —'],
    ],
  );
  // Only the local row that the server now lists is dropped; `new` is still known nowhere else and
  // has to stay.
  dropSyncedLocalRequests();
  assert.deepEqual(
    state.localRequests.map(({ id }) => id),
    ['new'],
  );
});

/**
 * Each device type gets one domain to read and one to write, which the scope test below needs.
 */
const type = (deviceType: string, deviceTypeName: string) => ({
  deviceType,
  deviceTypeName,
  dataDomains: [
    { id: 'runStatus', title: '运行状态', access: 'read' },
    { id: 'control', title: '控制下发', access: 'write' },
  ],
});
const NODES = [
  { system: 'BAS', systemName: '环控', state: 'connected', deviceTypes: [type('pump', '水泵'), type('fan', '风机')] },
  { system: 'FAS', systemName: '火警', state: 'missing', deviceTypes: [type('smoke', '烟感')] },
] as unknown as CatalogNode[];

test('what was ticked becomes scopes for an app and words for a person', () => {
  const assets = catalogAssets(NODES);
  // Two device types with two domains each make four assets in BAS; FAS is not connected and adds
  // none.
  assert.equal(assets.length, 4, 'of what is not connected nothing can be asked for');
  // The spaces around the search text are ignored, and the device type's name matches both of its
  // domains.
  assert.equal(filteredCatalogAssets(assets, ' 风机 ').length, 2);
  // The assets follow the catalog's order, type by type, so the third is the fan's `runStatus`.
  const [run, control, fan] = assets;
  const scopes = (needWrite: boolean) =>
    buildScopes([run!, control!], needWrite).map(({ dataDomains, access }) => `${access} ${dataDomains}`);
  // With writing asked for, both domains share one write scope. Without it they are split, so that
  // `runStatus` is asked for as read only.
  assert.deepEqual([scopes(true), scopes(false)], [['write runStatus,control'], ['read runStatus', 'write control']]);
  // Within one device type the domains suffice as words; across two, each is preceded by its type.
  assert.deepEqual(
    [categoryOf([run!, control!]), categoryOf([run!, fan!])],
    ['运行状态、控制下发', '水泵·运行状态、风机·运行状态'],
  );
});

test('a request is checked before it is sent, and a refusal is said where it belongs', () => {
  const [first] = catalogAssets(NODES);
  const assets = [first!];
  const right = { purpose: '值守大屏查看', days: '30', contact: '李工', needWrite: false, writePurpose: '' };
  // This form passes as it stands, so a fault in a case comes from the part that the case changes.
  const wanted = { ...right, isForUser: true, hasTarget: true, assets };
  // Two systems are turned down for a user and accepted for an app. The purpose in spaces has five
  // characters once trimmed, one fewer than the one that passes. Days must be whole and from 1 to
  // 365, and a user can't ask for writing even with a good reason.
  const cases: [part: Partial<typeof wanted>, ...lines: string[]][] = [
    [{}],
    [{ assets: [] }, 'assets'],
    [{ assets: [first!, { ...first!, system: 'FAS' }] }, 'assets'],
    [{ isForUser: false, assets: [first!, { ...first!, system: 'FAS' }] }],
    [{ purpose: ' 看看水泵吧 ', contact: ' ' }, 'purpose', 'contact'],
    ...['0', '366', '1.5', ''].map((days): [object, string] => [{ days }, 'days']),
    [{ days: '365' }],
    [{ needWrite: true, writePurpose: '只启停二号泵，值班员二次确认' }, 'write'],
    [{ needWrite: true, isForUser: false, writePurpose: '启停' }, 'write'],
    [{ isForUser: false, hasTarget: false }, 'target'],
  ];
  for (const [part, ...lines] of cases) {
    // The order of the keys is compared as well, so `purpose` must come before `contact`.
    assert.deepEqual(Object.keys(validate({ ...wanted, ...part })), lines, JSON.stringify(part));
  }
  // A readable message is shown as it is, while one that merely repeats the code is replaced by a
  // text of our own. `toString` is a name that every plain object inherits, so a careless lookup
  // would find a function there; the general text must appear instead.
  const refusals: [status: number, body: object | null, message: string, line: string, text: RegExp][] = [
    [400, { error: 'purpose_too_short' }, '太短了', 'purpose', /^太短了$/],
    [400, { reason: 'contact_required' }, 'contact_required', 'contact', /^联系人不能为空。$/],
    [401, { code: 401 }, '', 'form', /登录Tarnello 账号/],
    [403, null, '', 'form', /开发者权限/],
    [0, null, 'fetch failed', 'form', /^本机网关不可达，申请未提交。$/],
    [500, { error: 'toString' }, '', 'form', /^提交失败（HTTP 500），请稍后重试。$/],
  ];
  for (const [status, body, message, line, text] of refusals) {
    const refusal = refusalOf({ status, body, message });
    assert.equal(refusal.line, line);
    assert.match(refusal.text, text);
  }
});
