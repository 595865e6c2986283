/*
 * Builds the list of systems and the drill-down into a single one. Both take their figures from
 * `rowOf`, so a system has the same state and sums in either view. A system is connected when
 * `bySystemDevice` has a record under its code, and its devices and points are summed over the
 * device types in that record.
 */
import type { SystemEntry } from '#contracts/catalog';
import type { CatalogSystemDetail, CatalogSystemRow, CatalogSystems } from '#contracts/catalog-views';
import type { RouteError } from '#server';
import { type CatalogSnapshot, figuresOf, headOf, nameOfLevel, unknown } from './snapshot.ts';

/** Connected systems come first, those with the most devices before the others. */
export function buildSystems(snapshot: CatalogSnapshot): CatalogSystems {
  const rows = snapshot.summary.systems.map((system) => rowOf(snapshot, system));
  // False becomes 0 and true 1, so missing systems go last, and the number of devices decides only
  // between rows of the same state.
  rows.sort((a, b) => Number(a.state === 'missing') - Number(b.state === 'missing') || b.devices - a.devices);
  const connected = rows.filter(({ state }) => state === 'connected').length;
  return {
    ...headOf(snapshot, '系统清单：每系统接了哪些设备类型、每类多少台；未接入系统整行置灰'),
    scale: snapshot.summary.scale,
    total: rows.length,
    connected,
    missing: rows.length - connected,
    rows,
  };
}

export function buildSystemDetail(snapshot: CatalogSnapshot, code: string): CatalogSystemDetail | RouteError {
  const system = snapshot.summary.systems.find((one) => one.code === code);
  if (!system) return unknown(snapshot, `unknown_system: ${code}`);
  const byNode = snapshot.cells
    .filter((cell) => cell.system === code)
    .map((cell) => {
      const node = snapshot.nodeById.get(cell.nodeId);
      // A cell may name a node that the snapshot doesn't hold. Its row then stays in the list with
      // the id and figures, but without code, name and type.
      return {
        nodeId: cell.nodeId,
        ...(node && { code: node.code, name: node.name, type: node.type }),
        ...figuresOf(cell),
      };
    })
    .sort((a, b) => b.devices - a.devices);
  return { ...headOf(snapshot, '单系统下钻：设备类型构成 + 分布节点'), ...rowOf(snapshot, system), byNode };
}

function rowOf({ summary }: CatalogSnapshot, { code, name, level, domain, note }: SystemEntry): CatalogSystemRow {
  // Without `deviceTypes` the map is empty; names then fall back to the codes and
  // `fieldsPerDevice` to null.
  const known = new Map(summary.deviceTypes?.map((type) => [type.code, type]));
  // Null differs from an empty record: a system with a record but no device types is connected
  // with 0 devices, one without a record is missing.
  const types = Object.hasOwn(summary.bySystemDevice, code) ? summary.bySystemDevice[code]! : null;
  const deviceTypes = Object.entries(types ?? {})
    .map(([type, { devices, assets, nodes }]) => ({
      code: type,
      name: known.get(type)?.name || type,
      devices,
      fieldsPerDevice: known.get(type)?.fields ?? null,
      points: assets,
      nodes,
    }))
    .sort((a, b) => b.devices - a.devices);
  // BAS with one type of 3 devices and 9 assets gets 3 devices and 9 points. Only a missing system
  // carries a `note`, empty if none was given.
  return {
    code,
    name: name || code,
    level,
    levelName: nameOfLevel(level),
    domain,
    state: types ? 'connected' : 'missing',
    devices: deviceTypes.reduce((sum, type) => sum + type.devices, 0),
    points: deviceTypes.reduce((sum, type) => sum + type.points, 0),
    cells: summary.bySystem[code]?.cells ?? { total: 0, connected: 0, missing: 0, na: 0 },
    deviceTypes,
    ...(types ? {} : { note: note ?? '' }),
  };
}
