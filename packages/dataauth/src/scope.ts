import { isRecord, textOf } from '#common';
import type { DataGrant, DataScope, ResolvedDevice, ScopeCheck } from '#contracts/dataauth';

/** The data that each capability touches. One that is missing here is refused. */
export const CAPABILITY_DOMAINS: Readonly<Record<string, readonly string[]>> = Object.freeze({
  'device.list': [],
  'device.get_properties': ['runStatus', 'level', 'current', 'fault'],
  'device.get_attributes': ['attributes'],
  'device.get_operation_status': ['operation'],
  'device.set_property': ['control'],
});

type DeviceKind = Omit<ResolvedDevice, 'deviceCode'>;

const pump: DeviceKind = { system: 'BAS', deviceType: 'pump', station: 'QRT' };

const KNOWN_DEVICES = new Map<string, DeviceKind>([
  ['S0708QR-DUV-03-04', pump],
  ['S0708QR-DUV-03-04_OUT', pump],
  ['S0708QR-DUV-15-16', pump],
  ['S0708QR-DUV-15-16_OUT', pump],
  ['PUMP01', pump],
  ['ESC01', { system: 'ASC', deviceType: 'escalator', station: 'QRT' }],
  ['ELEV01', { system: 'ASC', deviceType: 'elevator', station: 'QRT' }],
]);

/** Site codes: line, station, subsystem, serial. Only verified rules stand here; other codes are never guessed. */
const CODE_RULES: { pattern: RegExp; system: string; deviceType: string }[] = [
  { pattern: /^S0708([A-Z]{2,4})-DUV(?:[-_]|$)/, system: 'BAS', deviceType: 'pump' },
  { pattern: /^VCM-/, system: 'CCTV', deviceType: 'camera' },
];

/** Whether a grant covers a call on a device. Whatever cannot be resolved is refused. */
export function checkScope(
  grant: Pick<DataGrant, 'dataScopes'> | null | undefined,
  { capabilityId, deviceCode }: { capabilityId: string; deviceCode?: string | null },
): ScopeCheck {
  const domains = Object.hasOwn(CAPABILITY_DOMAINS, capabilityId) ? CAPABILITY_DOMAINS[capabilityId] : undefined;
  if (!domains) return { ok: false, reason: 'capability_unknown_scope', detail: { capabilityId } };
  const refuse = (detail: Record<string, unknown>): ScopeCheck => ({ ok: false, reason: 'out_of_scope', detail });
  const scopes = Array.isArray(grant?.dataScopes) ? grant.dataScopes.filter((scope): boolean => isRecord(scope)) : [];
  if (scopes.length === 0) return refuse({ reason: 'grant_without_dataScopes' });

  const access = capabilityId === 'device.set_property' ? 'write' : 'read';
  const fitting = scopes.filter((scope) => coversAccess(scope, access) && coversDomains(scope, domains));
  // Newly connected devices have codes that no rule knows yet; a grant for any device covers them all the same.
  const anyDevice = fitting.find((scope) => isAny(scope.system) && isAny(scope.deviceType));
  if (anyDevice) return { ok: true, matched: { ...nodes(anyDevice), system: '*', deviceType: '*' }, device: null };

  const device = domains.length > 0 ? resolveDevice(deviceCode) : null;
  if (domains.length > 0 && !device) return refuse({ reason: 'device_not_resolved', deviceCode });
  const matched = fitting.find((scope) => !device || coversDevice(scope, device));
  if (matched) return { ok: true, matched: nodes(matched), device };
  const need = { system: device?.system ?? null, deviceType: device?.deviceType ?? null, dataDomains: domains, access };
  return refuse({ need, granted: scopes.map((scope) => ({ ...nodes(scope), access: scope.access })) });
}

export function resolveDevice(deviceCode: string | null | undefined): ResolvedDevice | null {
  const code = textOf(deviceCode);
  if (!code) return null;
  const known = KNOWN_DEVICES.get(code);
  if (known) return { deviceCode: code, ...known };
  for (const { pattern, system, deviceType } of CODE_RULES) {
    const match = pattern.exec(code);
    if (match) return { deviceCode: code, system, deviceType, ...(match[1] && { station: match[1] }) };
  }
  return null;
}

/** Which declared needs a grant leaves uncovered: for publication and review, not for deciding a call. */
export function scopeCoverage(
  dataScopes: DataScope[] = [],
  needed: DataScope[] = [],
): { ok: boolean; uncovered: DataScope[] } {
  const uncovered = needed.filter((need) => {
    if (!need.system) return false;
    const device = { system: need.system, deviceType: need.deviceType || '*' };
    const domains = need.dataDomains?.length ? need.dataDomains : ['*'];
    const access = need.access === 'write' ? 'write' : 'read';
    return !dataScopes.some(
      (scope) => coversDevice(scope, device) && coversAccess(scope, access) && coversDomains(scope, domains),
    );
  });
  return { ok: uncovered.length === 0, uncovered };
}

/** One line for people, such as `BAS/pump [runStatus,level] read`. */
export function describeScopes(dataScopes?: DataScope[] | null): string {
  return (dataScopes ?? [])
    .map((scope) => {
      const { system, deviceType, access } = scope;
      return `${system || '*'}/${deviceType || '*'} [${domainsOf(scope).join(',')}] ${access || 'read'}`;
    })
    .join('；');
}

export function withScopeText<T extends Pick<DataGrant, 'dataScopes'>>(grant: T): T & { scopeText: string } {
  return { ...grant, scopeText: describeScopes(grant.dataScopes) };
}

const isAny = (value: string | undefined) => !value || value === '*';

const domainsOf = ({ dataDomains }: DataScope) => (Array.isArray(dataDomains) ? dataDomains : []);

function coversAccess(scope: DataScope, needed: 'read' | 'write'): boolean {
  const access = scope.access ?? 'read';
  return access === '*' || access === 'write' || access === needed;
}

function coversDomains(scope: DataScope, needed: readonly string[]): boolean {
  const granted = domainsOf(scope);
  return granted.includes('*') || needed.every((domain) => granted.includes(domain));
}

function coversDevice(scope: DataScope, device: { system: string; deviceType: string }): boolean {
  return (
    (isAny(scope.system) || scope.system === device.system) &&
    (isAny(scope.deviceType) || scope.deviceType === device.deviceType)
  );
}

function nodes({ system, deviceType, dataDomains }: DataScope): DataScope {
  return { system, deviceType, dataDomains };
}
