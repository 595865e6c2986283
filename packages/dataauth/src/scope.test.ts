import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DataScope } from '#contracts/dataauth';
import { checkScope, describeScopes, resolveDevice, scopeCoverage } from '#dataauth';

const READ = 'device.get_properties';
const WRITE = 'device.set_property';
const everything: DataScope = { system: '*', dataDomains: ['*'], access: 'read' };
const pumps: DataScope = { system: 'BAS', deviceType: 'pump', dataDomains: ['*'], access: 'read' };

test('a call is decided by the device, the data and the access that it needs', () => {
  const unresolved = { reason: 'device_not_resolved', deviceCode: 'PUMP-XYZ-99' };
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
    ['list without a device', [pumps], 'device.list', undefined, null],
    ['no scopes', [], 'device.list', undefined, { reason: 'grant_without_dataScopes' }],
    ['damaged scopes', [null as unknown as DataScope], READ, 'PUMP01', { reason: 'grant_without_dataScopes' }],
  ];
  for (const [name, dataScopes, capabilityId, deviceCode, expected] of cases) {
    const check = checkScope({ dataScopes }, { capabilityId, deviceCode });
    if (check.ok) assert.equal(check.device?.deviceType ?? null, expected, name);
    else {
      assert.equal(check.reason, 'out_of_scope', name);
      const { need, ...detail } = check.detail as { need?: Record<string, unknown> };
      if (need) assert.partialDeepStrictEqual(need, expected as object, name);
      else assert.deepEqual(detail, expected, name);
    }
  }
  assert.deepEqual(checkScope(null, { capabilityId: READ, deviceCode: 'PUMP01' }), {
    ok: false,
    reason: 'out_of_scope',
    detail: { reason: 'grant_without_dataScopes' },
  });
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

test('device codes', () => {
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
    const found = device && [device.system, device.deviceType, device.station].filter(Boolean).join(' ');
    assert.equal(found, expected, code);
  }
});

test('declared needs against a grant', () => {
  const cases: [DataScope, boolean][] = [
    [{ system: 'BAS', deviceType: 'pump', dataDomains: ['level'] }, true],
    [{ system: 'BAS', deviceType: 'pump' }, true],
    [{ system: 'BAS' }, false],
    [{ system: 'BAS', deviceType: 'pump', access: 'write' }, false],
    [{ deviceType: 'camera' }, true],
  ];
  for (const [need, ok] of cases) {
    assert.deepEqual(scopeCoverage([pumps], [need]), { ok, uncovered: ok ? [] : [need] }, JSON.stringify(need));
  }
  assert.equal(
    scopeCoverage([{ ...pumps, dataDomains: ['level'] }], [{ system: 'BAS', deviceType: 'pump' }]).ok,
    false,
  );
});

test('scopes as text', () => {
  const some = { system: 'BAS', deviceType: 'pump', dataDomains: ['runStatus', 'level'] };
  assert.equal(describeScopes([everything, some]), '*/* [*] read；BAS/pump [runStatus,level] read');
  assert.equal(describeScopes(null), '');
});
