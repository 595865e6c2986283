import { asList, isRecord } from '#common';
import type { DataScope } from '#contracts/dataauth';

/** What an app's manifest asks for; lines and stations are carried along. */
export type RequestedScope = DataScope & { lines?: unknown; stations?: unknown };

/**
 * The data scopes that a manifest's `requestedScopes` names: a list of them, or a short form that stands for every pair
 * of its systems and device types.
 */
export function normalizeScopes(requested: unknown): RequestedScope[] {
  if (Array.isArray(requested)) return requested.filter((scope) => isRecord(scope) && Boolean(scope.system));
  if (!isRecord(requested)) return [];
  const { lines, stations, dataDomains } = requested;
  const domains = Array.isArray(dataDomains) && dataDomains.length > 0 ? dataDomains : ['*'];
  return listOf(requested.systems).flatMap((system) =>
    listOf(requested.deviceTypes).map((deviceType) => ({ system, deviceType, dataDomains: domains, lines, stations })),
  );
}

function listOf(value: unknown): string[] {
  return Array.isArray(value) ? value : [(value as string) || '*'];
}

/** Whether a granted scope opens a wanted one. Lines and stations play no part. */
export function covers(grant: DataScope, need: DataScope): boolean {
  const matches = (granted: string | undefined, wanted: string | undefined) =>
    !granted || granted === '*' || granted === wanted;
  if (!matches(grant.system, need.system) || !matches(grant.deviceType, need.deviceType)) return false;
  const granted = asList(grant.dataDomains);
  const wanted = asList(need.dataDomains);
  if (granted.includes('*')) return true;
  return wanted.includes('*') ? granted.length > 0 : wanted.every((domain) => granted.includes(domain));
}
