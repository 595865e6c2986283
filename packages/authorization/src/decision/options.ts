/*
 * Reduces the accepted forms of the app, capability and device options to one shape each: a
 * yes-or-no policy with a source label, a lookup that gives a record or null, and a set or null.
 * The form is recognized once, and an unsupported one throws at that point. Absent apps admit
 * nobody, while an absent device list restricts nothing. Membership of lists is copied, but
 * registries, functions, maps and plain tables are consulted live, so later changes to them show
 * in the next answer.
 */
import { isAbsent, isRecord } from '#common';
import type { CapabilityTraits } from '../approval/gate.ts';
import { AuthorizationConfigError } from '../fault.ts';
import { AppRegistry, isAuthorizedStatus } from '../grants/app-registry.ts';
import { plainText, texts } from '../values.ts';

export type AppPredicate = (appId: string) => unknown;

/** Which apps may call. Lists are read once; the other forms are asked at every call. */
export type AppsOption = AppRegistry | AppPredicate | readonly unknown[] | Readonly<Record<string, unknown>>;

/** The declared capabilities by id, or a list of them with their `id`. */
export type CapabilitiesOption =
  | ReadonlyMap<string, CapabilityTraits>
  | Readonly<Record<string, CapabilityTraits>>
  | readonly (CapabilityTraits & { id?: unknown })[];

export interface AppPolicy {
  isAuthorized(appId: string): boolean;
  /** Where the answer comes from, for messages and the audit trail. */
  source: string;
}

export function normalizeAppPolicy(apps: AppsOption | null | undefined): AppPolicy {
  if (isAbsent(apps)) {
    return { isAuthorized: () => false, source: '未提供应用登记表，fail-closed 拒绝全部调用' };
  }
  // Has to come before the kindOf test: a class instance reads as `object` there too and would be
  // taken for a table of statuses.
  if (apps instanceof AppRegistry) {
    return { isAuthorized: (appId) => apps.isAuthorized(appId), source: 'AppRegistry' };
  }
  if (typeof apps === 'function') {
    // Only a strict true admits; 1, a non-empty string or a promise refuses.
    return { isAuthorized: (appId) => apps(appId) === true, source: '自定义判定函数' };
  }
  if (Array.isArray(apps)) {
    // For ['ops', 'ops', { appId: 'new', status: 'draft' }] the set holds just ops, and the source
    // reports 1.
    const admitted = new Set(apps.flatMap(admittedId));
    return { isAuthorized: (appId) => admitted.has(appId), source: `授权应用清单（${admitted.size} 个）` };
  }
  if (kindOf(apps) !== 'object') throw new AuthorizationConfigError(`apps 参数类型非法：${kindOf(apps)}`);
  const statuses = apps as Record<string, unknown>;
  return {
    // Own keys only, so an id such as 'constructor' is not answered from the prototype.
    isAuthorized: (appId) => Object.hasOwn(statuses, appId) && isAdmitted(statuses[appId]),
    source: '应用状态映射表',
  };
}

function admittedId(entry: unknown): string[] {
  if (typeof entry === 'string') return [entry];
  return isRecord(entry) && isAdmitted(entry) ? texts([entry.appId]) : [];
}

function isAdmitted(app: unknown): boolean {
  // A record without a status counts as approved, as it does on registration; a bare value is
  // taken as the status itself.
  return app === true || isAuthorizedStatus(isRecord(app) ? (app.status ?? 'approved') : app);
}

export type CapabilityLookup = (capabilityId: string) => CapabilityTraits | null;

export function normalizeCapabilities(capabilities: CapabilitiesOption | false | null | undefined): CapabilityLookup {
  if (!capabilities) return () => null;
  const find = capabilityFinder(capabilities);
  return (capabilityId) => {
    const entry = capabilityId ? find(capabilityId) : null;
    return isRecord(entry) ? entry : null;
  };
}

function capabilityFinder(capabilities: CapabilitiesOption): (capabilityId: string) => unknown {
  if (capabilities instanceof Map) return (id) => capabilities.get(id);
  if (Array.isArray(capabilities)) {
    // Of two entries with the same id, the later one wins.
    const byId = new Map(capabilities.filter(isRecord).map((entry) => [plainText(entry.id), entry]));
    return (id) => byId.get(id);
  }
  if (kindOf(capabilities) !== 'object') {
    throw new AuthorizationConfigError(`capabilities 参数类型非法：${kindOf(capabilities)}`);
  }
  const byId = capabilities as Record<string, unknown>;
  return (id) => (Object.hasOwn(byId, id) ? byId[id] : null);
}

/** Null, like an empty set, restricts nothing. */
export function normalizeDeviceWhitelist(devices: Iterable<unknown> | false | null | undefined): Set<string> | null {
  if (!devices) return null;
  // A non-empty string is iterable too, but it is refused here and not split into characters.
  if (Array.isArray(devices) || devices instanceof Set) return new Set(texts([...devices]));
  throw new AuthorizationConfigError(`deviceWhitelist 必须是数组或 Set，收到 ${kindOf(devices)}`);
}

/** `object` for a plain record, else the name of what it is: `map`, `number`, `date` … */
function kindOf(value: unknown): string {
  // '[object Map]' without its first 8 characters and its last one is 'Map', which gives `map`.
  return Object.prototype.toString.call(value).slice(8, -1).toLowerCase();
}
