/*
 * Checks data scopes that a caller sends and builds scopes from nodes ticked in the catalogue. The
 * two ways are separate: building fills gaps with defaults and does not check names.
 */
import { isAbsent, isRecord } from '#common';
import type { DataScope } from '#contracts/dataauth';

const NAME = /^[A-Za-z0-9*-]{1,24}$/;
const ACCESS: unknown[] = ['read', 'write', '*'];

/** What is wrong with a list of data scopes, as a text for the caller; null when nothing is. */
export function validateScopes(scopes: unknown): string | null {
  // Absent scopes are fine, as are absent fields below, but an empty list is refused.
  if (isAbsent(scopes)) return null;
  if (!isFilledList(scopes)) return 'dataScopes 必须是非空数组';
  for (const scope of scopes) {
    if (!isRecord(scope)) return 'dataScopes 每项必须是对象';
    const { system, deviceType, dataDomains, access } = scope;
    if (!isAbsent(system) && !isName(system)) return `system 不合法：${system}`;
    if (!isAbsent(deviceType) && !isName(deviceType)) return `deviceType 不合法：${deviceType}`;
    if (
      !isAbsent(dataDomains) &&
      !(isFilledList(dataDomains) && dataDomains.every((name) => typeof name === 'string'))
    ) {
      return 'dataDomains 必须是非空数组';
    }
    if (!isAbsent(access) && !ACCESS.includes(access)) return `access 只能是 read|write|*：${access}`;
  }
  return null;
}

/** Turns the nodes ticked in the data catalogue into scopes: one for each system, device type and access. */
export function nodesToScopes(nodes: unknown[]): DataScope[] {
  const scopes = new Map<string, DataScope & { dataDomains: string[] }>();
  for (const node of nodes.filter(isRecord)) {
    const system = String(node.system || '*');
    const deviceType = String(node.deviceType || '*');
    // Whatever is not exactly `write` becomes `read`, even `*`, so an odd value never widens
    // access.
    const access = node.access === 'write' ? 'write' : 'read';
    // As JSON the three parts stay distinct whatever characters the names contain.
    const key = JSON.stringify([system, deviceType, access]);
    const scope = scopes.get(key) ?? { system, deviceType, dataDomains: [], access };
    const domains = (Array.isArray(node.dataDomains) ? node.dataDomains : []).filter(Boolean).map(String);
    // Nodes with `level` and with `level`, `fault` under the same key merge into `level`, `fault`.
    scope.dataDomains = [...new Set([...scope.dataDomains, ...domains])];
    scopes.set(key, scope);
  }
  // A node without domains asks for no data; its scope would also fail `validateScopes`.
  return [...scopes.values()].filter((scope) => scope.dataDomains.length > 0);
}

function isName(value: unknown): boolean {
  return typeof value === 'string' && NAME.test(value);
}

function isFilledList(value: unknown): value is unknown[] {
  return Array.isArray(value) && value.length > 0;
}
