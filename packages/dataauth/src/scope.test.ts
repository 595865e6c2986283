/*
 * Checks how a grant's data scopes decide a capability call, and what a refusal tells the caller.
 * Each call is weighed by device, data and access, with the device found from its code or from
 * names that the engine supplies. Further tests cover the device codes themselves, needs that are
 * compared with a grant outside any call, and scopes written as text. The tests are tables of
 * cases that touch no ledger and share the two read scopes below.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DataScope } from '#contracts/dataauth';
import { checkScope, dependsOnEngineNames, describeScopes, resolveDevice, scopeCoverage } from '#dataauth';

const READ = 'device.get_properties';
const WRITE = 'device.set_property';
const everything: DataScope = { system: '*', dataDomains: ['*'], access: 'read' };
const pumps: DataScope = { system: 'BAS', deviceType: 'pump', dataDomains: ['*'], access: 'read' };

/** The data of a read, each domain in a scope of its own as requests bring them. */
function oneByOne(system: string, deviceType: string, lastSystem = system): DataScope[] {
  const domains = ['runStatus', 'level', 'current', 'fault'];
  return domains.map((domain) => ({
    system: domain === 'fault' ? lastSystem : system,
    deviceType,
    dataDomains: [domain],
    access: 'read',
  }));
}

test('a call is decided by the device, the data and the access that it needs', () => {
  const unresolved = { reason: 'device_not_resolved', deviceCode: 'PUMP-XYZ-99' };
  // The last entry says what to expect. A text is the device type of a call that passes, and null
  // a pass without a resolved device. An object is a refusal: part of its `need`, or the whole
  // detail where there is no `need`.
  const cases: [string, DataScope[], string, string | undefined, string | object | null][] = [
    ['any device, known code', [everything], READ, 'S0708QR-DUV-03-04', null],
    ['any device, code of the future', [everything], READ, 'A-FUTURE-CODE', null],
    ['read grant, write call', [everything], WRITE, 'S0708MK-DUV-P01', { system: 'BAS', access: 'write' }],
    ['pump of another station', [pumps], READ, 'S0708PLW-DUV-P20', 'pump'],
    ['pump by the table', [pumps], READ, ' S0708QR-DUV-15-16_OUT ', 'pump'],
    ['camera under a pump grant', [pumps], READ, 'VCM-001', { system: 'CCTV', access: 'read' }],
    ['unknown code under a pump grant', [pumps], READ, 'PUMP-XYZ-99', unresolved],
    ['no code', [pumps], READ, undefined, { reason: 'device_not_resolved', deviceCode: undefined }],
    ['write grant', [pumps, { ...pumps, access: 'write' }], WRITE, 'S0708MK-DUV-P01', 'pump'],
    ['write grant covers reading', [{ ...pumps, access: 'write' }], READ, 'PUMP01', 'pump'],
    [
      'unknown access covers nothing',
      [{ ...everything, access: 'admin' }],
      'device.list',
      undefined,
      { access: 'read' },
    ],
    ['one domain of four', [{ dataDomains: ['runStatus'] }], READ, 'PUMP01', { system: 'BAS', access: 'read' }],
    ["the same data in an app's own words", [{ dataDomains: ['realtimeProperties'] }], READ, 'PUMP01', null],
    ['a catalogue scope, list', [{ system: 'BAS', dataDomains: ['deviceCatalog'] }], 'device.list', undefined, null],
    ['domains of several scopes', [...oneByOne('BAS', 'pump'), pumps], READ, 'PUMP01', 'pump'],
    ['the same for any device', oneByOne('*', '*'), READ, 'A-FUTURE-CODE', null],
    ['one of them for another system', oneByOne('BAS', 'pump', 'CCTV'), READ, 'PUMP01', { system: 'BAS' }],
    ['list without a device', [pumps], 'device.list', undefined, null],
    ['no scopes', [], 'device.list', undefined, { reason: 'grant_without_dataScopes' }],
    ['damaged scopes', [null as unknown as DataScope], READ, 'PUMP01', { reason: 'grant_without_dataScopes' }],
  ];
  // Codes such as S0708QR-DUV-03-04 give null under the wildcard scope although the tables know
  // them: where any system and type will do, the device is not resolved. That is also why a code
  // nobody knows yet passes there and is refused under a pump grant.
  for (const [name, dataScopes, capabilityId, deviceCode, expected] of cases) {
    const check = checkScope({ dataScopes }, { capabilityId, deviceCode });
    // If a call passes that should be refused, the comparison of a text or null with an object
    // fails here.
    if (check.ok) assert.equal(check.device?.deviceType ?? null, expected, name);
    else {
      assert.equal(check.reason, 'out_of_scope', name);
      const { need, ...detail } = check.detail as { need?: Record<string, unknown> };
      // The cases give only the telling part of `need`, so it is compared in part; other details
      // must match in full, down to a `deviceCode` key that holds undefined.
      if (need) assert.partialDeepStrictEqual(need, expected as object, name);
      else assert.deepEqual(detail, expected, name);
    }
  }
  assert.deepEqual(checkScope(null, { capabilityId: READ, deviceCode: 'PUMP01' }), {
    ok: false,
    reason: 'out_of_scope',
    detail: { reason: 'grant_without_dataScopes' },
  });
  // Even the wildcard grant does not open an unknown capability. `constructor` is a name that
  // plain objects inherit, so a careless look-up in a table would find something under it.
  for (const capabilityId of ['device.reboot', 'constructor']) {
    const check = checkScope({ dataScopes: [everything] }, { capabilityId });
    assert.deepEqual(check, { ok: false, reason: 'capability_unknown_scope', detail: { capabilityId } });
  }
});

test('what passed and what was missing is reported', () => {
  assert.deepEqual(checkScope({ dataScopes: [everything] }, { capabilityId: READ, deviceCode: 'PUMP01' }), {
    ok: true,
    matched: { system: '*', deviceType: '*', dataDomains: ['*'] },
    device: null,
  });
  const refused = checkScope({ dataScopes: [pumps] }, { capabilityId: READ, deviceCode: 'ESC01' });
  // The first half narrows the type. Should the call pass, `false` is compared with the object and
  // the test fails.
  assert.deepEqual(!refused.ok && refused.detail, {
    need: {
      system: 'ASC',
      deviceType: 'escalator',
      dataDomains: ['runStatus', 'level', 'current', 'fault'],
      access: 'read',
    },
    granted: [pumps],
  });
});

test('a refusal names the data that is missing beside what has been granted', () => {
  const missingFor = (...dataDomains: string[]) => {
    const check = checkScope({ dataScopes: [{ ...pumps, dataDomains }] }, { capabilityId: READ, deviceCode: 'PUMP01' });
    return !check.ok && check.detail.missing;
  };
  // The read needs `runStatus`, `level`, `current` and `fault`; three are granted, so only
  // `current` is left.
  assert.deepEqual(missingFor('runStatus', 'level', 'fault'), ['current']);
  // `operation` is none of the four, so nothing of the read is granted and no separate list of
  // missing data is given.
  assert.equal(missingFor('operation'), undefined);
});

test('the names of the engine count beside the tables, and are asked for only where they can matter', () => {
  const engineNames = { system: 'BAS', deviceType: 'GPS' };
  const drainage: DataScope = { system: 'BAS', deviceType: 'GPS', dataDomains: ['realtimeProperties'] };
  // The first flag says whether the engine's names are worth asking for, the second whether the
  // call passes once they are known. The first can be true alone: a scope for `FAN` may depend on
  // the engine, but the engine answers `GPS`. Where data or access is lacking altogether, or the
  // scope uses a type that the tables know, no name could help.
  const cases: [string, DataScope, string, string | undefined, boolean, boolean][] = [
    ['a type of the engine', drainage, READ, 'S0101ST-DUV-01-02', true, true],
    ['the same for a device that the tables know', drainage, READ, 'PUMP01', true, true],
    ['a system alone, unknown device', { ...drainage, deviceType: '*' }, READ, 'S0101ST-DUV-01-02', true, true],
    ['another type of the engine', { ...drainage, deviceType: 'FAN' }, READ, 'PUMP01', true, false],
    ['some of the data', { ...drainage, dataDomains: ['runStatus'] }, READ, 'PUMP01', true, false],
    ['other data', drainage, 'device.get_attributes', 'PUMP01', false, false],
    ['no right to write', { ...drainage, dataDomains: ['*'] }, WRITE, 'PUMP01', false, false],
    ['names of the tables', { ...pumps, deviceType: 'camera' }, READ, 'PUMP01', false, false],
    ['no device', drainage, READ, undefined, false, false],
  ];
  for (const [name, scope, capabilityId, deviceCode, asks, ok] of cases) {
    const call = { capabilityId, deviceCode };
    const grant = { dataScopes: [scope] };
    // Without the engine's names every case is refused, so a later pass is owed to those names
    // alone.
    assert.equal(checkScope(grant, call).ok, false, name);
    assert.equal(dependsOnEngineNames(grant, call) !== null, asks, name);
    // The case without a device has nothing to name and is left out here.
    if (deviceCode) assert.equal(checkScope(grant, { ...call, engineNames }).ok, ok, name);
  }
});

test('device codes', () => {
  // MK is read from the code itself, while QRT comes from the exact table, as the pattern would
  // give QR. The camera gets no station although its code contains one. After `DUV` there must be
  // a hyphen, an underscore or the end, so `DUVX` is not recognised.
  const cases: [string, string | null][] = [
    ['S0708MK-DUV-P01', 'BAS pump MK'],
    ['S0708MK-DUV', 'BAS pump MK'],
    ['S0708QR-DUV-03-04', 'BAS pump QRT'],
    ['VCM-QRT-001', 'CCTV camera'],
    ['S0708MK-DUVX-1', null],
    ['NOPE', null],
    ['', null],
  ];
  for (const [code, expected] of cases) {
    const device = resolveDevice(code);
    // A null device passes through the `&&` unchanged and is compared with null; a missing station
    // is filtered out of the text.
    const found = device && [device.system, device.deviceType, device.station].filter(Boolean).join(' ');
    assert.equal(found, expected, code);
  }
});

test('declared needs against a grant', () => {
  // A need without a device type asks for all types, so `BAS` alone is more than a pump grant
  // covers. Absent access means reading.
  const cases: [DataScope, boolean][] = [
    [{ system: 'BAS', deviceType: 'pump', dataDomains: ['level'] }, true],
    [{ system: 'BAS', deviceType: 'pump' }, true],
    [{ system: 'BAS' }, false],
    [{ system: 'BAS', deviceType: 'pump', access: 'write' }, false],
    [{ deviceType: 'camera' }, true],
    [{ system: 'BAS', deviceType: 'pump', dataDomains: ['realtimeProperties', 'deviceCatalog'] }, true],
  ];
  for (const [need, ok] of cases) {
    assert.deepEqual(scopeCoverage([pumps], [need]), { ok, uncovered: ok ? [] : [need] }, JSON.stringify(need));
  }
  const readings = { system: 'BAS', deviceType: 'pump', dataDomains: ['realtimeProperties'] };
  // The scopes count together: each holds one domain, and the four make up `realtimeProperties`.
  assert.equal(scopeCoverage(oneByOne('BAS', 'pump'), [readings]).ok, true);
  // An empty list of domains is not taken as a need that is met.
  assert.equal(scopeCoverage(oneByOne('BAS', 'pump'), [{ ...readings, dataDomains: [] }]).ok, false);
  assert.equal(scopeCoverage([readings], [{ ...readings, dataDomains: ['level'] }]).ok, true);
});

test('scopes as text', () => {
  const some = { system: 'BAS', deviceType: 'pump', dataDomains: ['runStatus', 'level'] };
  assert.equal(describeScopes([everything, some]), '*/* [*] read；BAS/pump [runStatus,level] read');
  assert.equal(describeScopes(null), '');
  // Damaged scopes must not break the text: the null is left out, domains that are no list show as
  // empty, and the missing fields get their defaults.
  assert.equal(describeScopes([null, { dataDomains: 'level' }] as unknown as DataScope[]), '*/* [] read');
});
