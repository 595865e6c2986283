import { isAbsent, recordsIn, textOf } from '#common';
import { catalogDomains } from '#contracts/data-domains';
import type { DataGrant, DataScope, ResolvedDevice, ScopeCheck } from '#contracts/dataauth';
import { KNOWN_NAMES, resolveDevice } from './devices.ts';

export { resolveDevice };

/** The data that each capability touches. One that is missing here is refused. */
export const CAPABILITY_DOMAINS: Readonly<Record<string, readonly string[]>> = Object.freeze({
  'device.list': [],
  'device.get_properties': ['runStatus', 'level', 'current', 'fault'],
  'device.get_attributes': ['attributes'],
  'device.get_operation_status': ['operation'],
  'device.set_property': ['control'],
});

interface ScopedCall {
  capabilityId: string;
  deviceCode?: string | null;
  /** What the IoT engine calls the device's system and type. A scope may use these names or those of the tables. */
  engineNames?: DeviceNames | null;
}

type DeviceNames = Pick<ResolvedDevice, 'system' | 'deviceType'>;

/** Whether a grant covers a call on a device. Whatever cannot be resolved is refused. */
export function checkScope(grant: Pick<DataGrant, 'dataScopes'> | null | undefined, call: ScopedCall): ScopeCheck {
  const { capabilityId, deviceCode, engineNames } = call;
  const domains = domainsFor(capabilityId);
  if (!domains) return { ok: false, reason: 'capability_unknown_scope', detail: { capabilityId } };
  const refuse = (detail: Record<string, unknown>): ScopeCheck => ({ ok: false, reason: 'out_of_scope', detail });
  const scopes = scopesOf(grant);
  if (scopes.length === 0) return refuse({ reason: 'grant_without_dataScopes' });

  const access = accessFor(capabilityId);
  const fitting = scopes.filter((scope) => coversAccess(scope, access));
  // Newly connected devices have codes that no rule knows yet; a grant for any device covers them all the same.
  const anyDevice = together(fitting.filter(isForAnyDevice), domains);
  if (anyDevice) return { ok: true, matched: { ...anyDevice, system: '*', deviceType: '*' }, device: null };

  const known = domains.length > 0 ? resolveDevice(deviceCode) : null;
  const device = known ?? (engineNames ? { deviceCode: textOf(deviceCode), ...engineNames } : null);
  if (domains.length > 0 && !device) return refuse({ reason: 'device_not_resolved', deviceCode });
  const names = [known, engineNames].filter((one) => !isAbsent(one));
  const forDevice = fitting.filter((scope) => !device || names.some((one) => coversDevice(scope, one)));
  const matched = together(forDevice, domains);
  if (matched) return { ok: true, matched, device };
  const need = { system: device?.system ?? null, deviceType: device?.deviceType ?? null, dataDomains: domains, access };
  const had = catalogDomains(forDevice.flatMap(domainsOf));
  const missing = domains.filter((domain) => !had.includes(domain));
  return refuse({
    need,
    granted: scopes.map((scope) => ({ ...nodes(scope), access: scope.access })),
    ...(missing.length < domains.length && { missing }), // the rest is there, and opens nothing without these
  });
}

/**
 * What the names that the IoT engine has for its device matter to, after a call was refused: the tables don't know the
 * device, or scopes name a system or type that isn't in them. Under these the call may be covered, or at least the refusal
 * can say what is missing.
 */
export function dependsOnEngineNames(
  grant: Pick<DataGrant, 'dataScopes'>,
  call: ScopedCall,
): 'verdict' | 'words' | null {
  const domains = domainsFor(call.capabilityId);
  if (!domains?.length || !textOf(call.deviceCode)) return null;
  const device = resolveDevice(call.deviceCode);
  const open = scopesOf(grant)
    .filter((scope) => coversAccess(scope, accessFor(call.capabilityId)))
    .filter((scope) => !device || coversDevice(scope, device) || hasForeignName(scope));
  if (together(open, domains)) return 'verdict';
  const had = catalogDomains(open.flatMap(domainsOf));
  return domains.some((domain) => had.includes(domain)) ? 'words' : null;
}

/** Which declared needs a grant leaves uncovered: for publication and review, not for deciding a call. */
export function scopeCoverage(
  dataScopes: DataScope[] = [],
  needed: DataScope[] = [],
): { ok: boolean; uncovered: DataScope[] } {
  const granted: DataScope[] = recordsIn(dataScopes);
  const uncovered = needed.filter((need) => {
    if (!need?.system) return false;
    const device = { system: need.system, deviceType: need.deviceType || '*' };
    const named = domainsOf(need);
    const domains = named.length > 0 ? catalogDomains(named) : ['*'];
    const access = need.access === 'write' ? 'write' : 'read';
    return !together(
      granted.filter((scope) => coversDevice(scope, device) && coversAccess(scope, access)),
      domains,
    );
  });
  return { ok: uncovered.length === 0, uncovered };
}

/** One line for people, such as `BAS/pump [runStatus,level] read`. */
export function describeScopes(dataScopes?: DataScope[] | null): string {
  return recordsIn(dataScopes)
    .map((scope: DataScope) => {
      const { system, deviceType, access } = scope;
      return `${system || '*'}/${deviceType || '*'} [${domainsOf(scope).join(',')}] ${access || 'read'}`;
    })
    .join('；');
}

export function withScopeText<T extends Pick<DataGrant, 'dataScopes'>>(grant: T): T & { scopeText: string } {
  return { ...grant, scopeText: describeScopes(grant.dataScopes) };
}

const domainsFor = (capabilityId: string) =>
  Object.hasOwn(CAPABILITY_DOMAINS, capabilityId) ? CAPABILITY_DOMAINS[capabilityId]! : null;

const accessFor = (capabilityId: string) => (capabilityId === 'device.set_property' ? 'write' : 'read');

const scopesOf = (grant: Pick<DataGrant, 'dataScopes'> | null | undefined): DataScope[] => recordsIn(grant?.dataScopes);

const isForAnyDevice = ({ system, deviceType }: DataScope) => isAny(system) && isAny(deviceType);

const isAny = (value: string | undefined) => !value || value === '*';

const domainsOf = ({ dataDomains }: DataScope) => (Array.isArray(dataDomains) ? dataDomains : []);

function coversAccess(scope: DataScope, needed: 'read' | 'write'): boolean {
  const access = scope.access ?? 'read';
  return access === '*' || access === 'write' || access === needed;
}

/**
 * What covers the needed domains: one of the scopes, or all of them together, since each of an app's requests brings a
 * scope of its own.
 */
function together(scopes: DataScope[], needed: readonly string[]): DataScope | null {
  const alone = scopes.find((scope) => coversDomains(domainsOf(scope), needed));
  if (alone) return nodes(alone);
  const all = [...new Set(scopes.flatMap(domainsOf))];
  return scopes[0] && coversDomains(all, needed) ? { ...nodes(scopes[0]), dataDomains: all } : null;
}

function coversDomains(named: string[], needed: readonly string[]): boolean {
  const granted = catalogDomains(named);
  return granted.includes('*') || needed.every((domain) => granted.includes(domain));
}

function coversDevice(scope: DataScope, device: DeviceNames): boolean {
  return (
    (isAny(scope.system) || scope.system === device.system) &&
    (isAny(scope.deviceType) || scope.deviceType === device.deviceType)
  );
}

function hasForeignName({ system, deviceType }: DataScope): boolean {
  return [system, deviceType].some((name) => !isAny(name) && !KNOWN_NAMES.has(name!));
}

function nodes({ system, deviceType, dataDomains }: DataScope): DataScope {
  return { system, deviceType, dataDomains };
}
