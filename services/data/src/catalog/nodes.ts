/*
 * Turns the rows of the system list into the tree that grants are chosen from, and appends the
 * nodes that connectors declare. `systemCount` covers both kinds, while `connected` looks only at
 * the systems of the snapshot.
 */
import type { CatalogNodes, CatalogSystemRow, SystemNode } from '#contracts/catalog-views';
import { DATA_DOMAINS } from '#contracts/data-domains';
import { catalogNodes } from '../connectors/registry.ts';
import { type CatalogSnapshot, headOf } from './snapshot.ts';
import { buildSystems } from './systems.ts';

/** What apps can be granted: systems, their device types, and of each the kinds of data. */
export function buildNodes(snapshot: CatalogSnapshot): CatalogNodes {
  const systems = buildSystems(snapshot).rows.map(nodeOf);
  const declared = declaredNodes();
  return {
    ...headOf(
      snapshot,
      '目录节点树：系统 → 设备类型 → 数据域（授权的最小单位；未接入系统不可授权；declared 为连接器已登记待验证）',
    ),
    scale: snapshot.summary.scale,
    domains: DATA_DOMAINS,
    systemCount: systems.length + declared.length,
    connected: systems.filter(({ state }) => state === 'connected').length,
    declared: declared.length,
    nodes: [...systems, ...declared],
  };
}

function declaredNodes() {
  // Whatever is thrown here costs only the declared part: the snapshot's systems are still listed,
  // and `declared` is 0.
  try {
    return catalogNodes();
  } catch {
    return []; // what the connectors declare is an addition
  }
}

/**
 * Every device type offers all of `DATA_DOMAINS`. A missing system has no device types, because
 * `rowOf` finds no record to take them from, so nothing can be picked below it and `reason` says
 * why.
 */
function nodeOf({ code, name, level, levelName, state, devices, points, deviceTypes }: CatalogSystemRow): SystemNode {
  return {
    system: code,
    systemName: name,
    level,
    levelName,
    state,
    devices,
    points,
    deviceTypes: deviceTypes.map((type) => ({
      deviceType: type.code,
      deviceTypeName: type.name,
      devices: type.devices,
      points: type.points,
      dataDomains: DATA_DOMAINS,
    })),
    ...(state === 'missing' ? { reason: '该系统尚未接入，不能授权（缺口项请走接入工单）' } : {}),
  };
}
