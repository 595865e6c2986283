/*
 * Checks the rules behind the configuration drawer without drawing it: how a declared row compares
 * with a grant, what is said of a key in each status, and how a request is put together and
 * checked. The fixtures are partial objects cast to the contract types, so they carry only the
 * fields that the tested functions read. Each test builds its own wish or status, and the order of
 * the tests doesn't matter. Within a test the steps may build on each other, because a wish is
 * changed in place.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppKeyRequest, DataKeyStatus } from '#contracts/app-keys';
import type { AppListItem } from '#contracts/apps';
import type { DataScope } from '#contracts/dataauth';
import { buildScopes, missingReadings } from '../../cards/data-words.ts';
import type { KeyData } from '../detail/records.ts';
import { grantedScopes } from '../detail/scopes.ts';
import { keyDesc, keyState } from './key-state.ts';
import { declaredRows, rowStatus } from './permissions.ts';
import type { Config } from './records.ts';
import { addPicked, requestOf, selectedRows, startWish, validateApply } from './wish.ts';

const app = { name: 'pump', dataKeySource: null, dataKeyId: null } as AppListItem;
/**
 * The spread comes last, so more can replace any of the empty defaults, such as key, request or
 * warnings.
 */
const statusOf = (status: string, more: object = {}) =>
  ({ status, key: null, request: null, requests: [], warnings: [], ...more }) as unknown as DataKeyStatus;
const granted = (...dataScopes: DataScope[]) => statusOf('approved', { grant: { dataScopes } });

test('a row is granted when the data service would let it pass, and never while nobody knows', () => {
  // Goes through declaredRows instead of writing a row by hand, so access is derived from the
  // domain unless more sets it.
  const row = (domain: string, more: object = {}) =>
    declaredRows([{ system: 'BAS', deviceType: 'pump', dataDomains: [domain], ...more }])[0]!;
  // The device type is a wildcard, so in these cases a pump row is decided by system, domain and
  // access alone.
  const read = (...dataDomains: string[]): DataScope => ({
    system: 'BAS',
    deviceType: '*',
    dataDomains,
    access: 'read',
  });
  // realtimeProperties stands for runStatus, level, current and fault: two of the four give
  // unaligned, all four give covered even when spread over two scopes, and a grant of the whole
  // covers fault alone. A read wildcard doesn't open control, which needs write. deviceCatalog is
  // covered by a grant for another domain of the same system. A revoked key opens nothing,
  // although it still lists its scopes.
  const cases: [domain: string, status: DataKeyStatus, expected: string][] = [
    ['fault', statusOf('unknown'), 'unknown'],
    ['fault', statusOf('pending'), 'pending'],
    ['fault', statusOf('revoked', { key: { dataScopes: [read('*')] } }), 'none'],
    ['fault', statusOf('inherited', { key: { dataScopes: [read('*')] } }), 'covered'],
    ['control', statusOf('inherited', { key: { dataScopes: [read('*')] } }), 'uncovered'],
    ['realtimeProperties', granted(read('runStatus', 'level')), 'unaligned'],
    ['realtimeProperties', granted(read('runStatus', 'level', 'current', 'fault')), 'covered'],
    ['realtimeProperties', granted(read('runStatus', 'level'), read('current', 'fault')), 'covered'],
    ['realtimeProperties', granted(read('operation')), 'uncovered'],
    ['fault', granted(read('realtimeProperties')), 'covered'],
    ['deviceCatalog', granted(read('operation')), 'covered'],
    ['*', granted(read('fault')), 'unaligned'],
    ['fault', granted({ ...read('fault'), system: 'FAS' }), 'uncovered'],
    ['controlCommand', granted({ ...read('control'), access: 'write' }), 'covered'],
  ];
  for (const [domain, status, expected] of cases) {
    assert.equal(rowStatus(row(domain), status), expected, `${domain} ${JSON.stringify(status)}`);
  }
  // Access set on the row outweighs what the domain suggests: a read grant for fault doesn't cover
  // a row that wants to write it.
  assert.equal(rowStatus(row('fault', { access: 'write' }), granted(read('fault'))), 'uncovered');
});

test('a key that nobody has confirmed is shown as just that', () => {
  const warned = (code: string, more: object = {}) =>
    statusOf('unknown', { warnings: [{ code, message: '市场的话' }], ...more });
  const named = { localKeyId: 'k_1' };
  // A key id known only on this machine is shown, but never as authorised. The code of the warning
  // picks the actions, and a status the page doesn't know, such as odd, is treated as unknown
  // instead of failing.
  const cases: [status: DataKeyStatus, chip: string, value: string, acts: string][] = [
    [warned('developer_required', named), '本机已配置 · 授权状态待确认', 'k_1', 'market retry'],
    [warned('developer_required'), '缺少开发者权限', '未取得', 'market retry'],
    [warned('need_login', named), '本机已配置 · 授权状态待确认', 'k_1', 'retry copy'],
    [warned('need_login'), '状态未知', '状态未知', 'retry'],
    [statusOf('approved', { key: { keyId: 'k_2' } }), '已授权', 'k_2', 'copy'],
    [statusOf('inherited', { key: { keyId: 'k_3' } }), '继承工程 KEY', 'k_3', 'apply copy'],
    [statusOf('odd'), '状态未知', '状态未知', 'retry'],
  ];
  // The rest pattern gathers chip, value and acts in that order, which is the order of the array
  // they are compared with.
  for (const [status, ...expected] of cases) {
    const { chip, value, actions } = keyState(status, app);
    assert.deepEqual([chip, value, actions.map(({ act }) => act).join(' ')], expected);
  }
  // For need_login the market's own message is repeated, while data_unreachable gets a fixed
  // wording although its warning carries a message too.
  assert.equal(keyDesc(warned('need_login')), '市场的话');
  assert.match(keyDesc(warned('data_unreachable')), /^无法连接数据服务/);
});

const configOf = (requestedScopes: unknown, status: DataKeyStatus) =>
  ({ app: { ...app, manifest: { requestedScopes } }, status, account: undefined }) as unknown as Config;

test('a request begins with what the app declares, or with what was refused before', () => {
  const declared = [{ system: 'BAS', deviceType: 'pump', dataDomains: ['fault', 'level', 'control'] }];
  // Only fault is granted, so it comes out ticked and locked. The other two are ticked but can
  // still be taken out.
  const wish = startWish(configOf(declared, granted({ ...declared[0]!, dataDomains: ['fault'] })));
  assert.deepEqual(
    wish.rows.map(({ domain, checked, locked }) => [domain, checked, locked]),
    [
      ['fault', true, true],
      ['level', true, false],
      ['control', true, false],
    ],
  );
  // control makes this a request with write access, and nobody has confirmed that yet. It is the
  // only thing missing, since a purpose is chosen from the start.
  assert.deepEqual(Object.keys(validateApply(wish)), ['writeAck']);
  const sent = requestOf(wish, '水泵');
  // One declared entry becomes two scopes, because access belongs to the whole scope. The locked
  // fault is sent again, so the request names what is already held as well as what is new.
  assert.deepEqual(sent.dataScopes, [
    { system: 'BAS', deviceType: 'pump', dataDomains: ['fault', 'level'], access: 'read' },
    { system: 'BAS', deviceType: 'pump', dataDomains: ['control'], access: 'write' },
  ]);
  assert.match(sent.purpose, /（应用：水泵）$/);
  assert.ok(sent.writePurpose);

  // The refused request differs from the declaration on purpose: current was added, fault and
  // control were left out. The new wish must repeat that choice and its contact, not the declared
  // defaults.
  const dataScopes = [{ system: 'BAS', deviceType: 'pump', dataDomains: ['level', 'current'], access: 'read' }];
  const request = { dataScopes, contact: '值班室' } as AppKeyRequest;
  const again = startWish(configOf(declared, statusOf('rejected', { request })));
  assert.deepEqual(
    [
      selectedRows(again)
        .map(({ domain }) => domain)
        .join(),
      again.contact,
    ],
    ['level,current', '值班室'],
  );
  // With level and current nothing is written, so the purpose for writing is sent as an empty
  // string.
  assert.equal(requestOf(again, '').writePurpose, '');
});

test('whoever asks for more keeps what the present key opens', () => {
  const declared = [{ system: 'BAS', deviceType: 'pump', dataDomains: ['realtimeProperties'] }];
  const scope = (deviceType: string, access: string, ...dataDomains: string[]): DataScope => ({
    system: 'BAS',
    deviceType,
    dataDomains,
    access,
  });
  // The grant overlaps the declaration in level only. The fan scope has the access *, which counts
  // as write once scopes are built again.
  const status = granted(scope('pump', 'read', 'level', 'operation'), scope('fan', '*', 'runStatus'));
  const wish = startWish(configOf(declared, status));
  // level isn't listed as extra because the declared realtimeProperties already contains it.
  // operation and runStatus of the fan are not declared, so they are kept as locked extras.
  assert.deepEqual(
    wish.extra.map(({ domain, checked, locked }) => [domain, checked, locked]),
    [
      ['operation', true, true],
      ['runStatus', true, true],
    ],
  );
  assert.deepEqual(buildScopes(selectedRows(wish)), [
    scope('pump', 'read', 'realtimeProperties', 'operation'),
    scope('fan', 'write', 'runStatus'),
  ]);
  const manifest = { requestedScopes: declared };
  const key = { ...status, fingerprint: '' } as unknown as KeyData;
  // The same subtraction as in the wish, made for the detail panel: what the declaration covers is
  // dropped and the rest of the grant is returned.
  assert.deepEqual(grantedScopes(manifest, key), [
    scope('pump', 'read', 'operation'),
    scope('fan', 'write', 'runStatus'),
  ]);
  assert.deepEqual(grantedScopes(manifest, { ...key, status: 'revoked' }), []);
});

test('readings are asked for as a whole', () => {
  const row = (deviceType: string, domain: string) => ({
    system: 'BAS',
    deviceType,
    domain,
    access: 'read' as const,
  });
  // The second argument names the device in the sentence; here the bare device type is enough.
  const said = (...rows: ReturnType<typeof row>[]) => missingReadings(rows, ({ deviceType }) => deviceType);
  const pump = ['runStatus', 'level', 'fault'].map((domain) => row('pump', domain));
  // The pump has three of the four readings and lacks current. The fan asks for no reading at all,
  // so it isn't mentioned.
  assert.equal(said(...pump, row('fan', 'operation')), '实时点位要四类数据都有才读得到：pump还缺「电流/负载」。');
  // The row for all types supplies the pump's missing current, so the pump is complete. The
  // wildcard itself holds one of four and is named with the other three.
  assert.equal(
    said(...pump, row('*', 'current')),
    '实时点位要四类数据都有才读得到：*还缺「运行状态」「水位/液位」「故障与告警」。',
  );
  // The fourth reading, the whole set or the wildcard each close the gap, and an empty string then
  // means there is nothing to say.
  for (const domain of ['current', 'realtimeProperties', '*']) assert.equal(said(...pump, row('pump', domain)), '');
});

test('what the catalogue offers is added once', () => {
  const wish = startWish(configOf(undefined, statusOf('none')));
  assert.deepEqual(Object.keys(validateApply(wish)), ['scopes']);
  // Fills the picker as the three select boxes would and returns the error left behind, so
  // undefined means that the row was added.
  const add = (domain: string) => {
    Object.assign(wish.picker, { system: 'BAS', deviceType: 'pump', domain });
    addPicked(wish);
    return wish.errors.catalog;
  };
  assert.equal(add(''), '请先选择系统、设备类型和数据域。');
  // The success also has to clear the error left by the empty pick before it.
  assert.equal(add('control'), undefined);
  assert.equal(add('control'), '这个范围已经在申请里了。');
  // The refused duplicate left no second scope, and write was derived from control without the
  // picker asking for an access.
  assert.deepEqual(
    buildScopes(selectedRows(wish)).map(({ access }) => access),
    ['write'],
  );
});
