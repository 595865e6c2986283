/*
 * Turns a snapshot's summary into the figures page: the headline metrics, the breakdowns and the
 * state of the points. Nothing is counted from the snapshot's nodes or cells, so these figures are
 * as good as the summary. Defaults stand in for optional parts that a source leaves out.
 * `metricsOf` gives the metrics in a fixed order, and the tests pick them by position.
 */
import type { CatalogSummary } from '#contracts/catalog';
import type { CatalogMetric, CatalogStats } from '#contracts/catalog-views';
import { type CatalogSnapshot, headOf, nameOfSystem, toOneDecimal } from './snapshot.ts';

const NO_CELLS = { total: 0, connected: 0, missing: 0, na: 0 };

export function buildStats(snapshot: CatalogSnapshot): CatalogStats {
  const { summary } = snapshot;
  const { catalog } = summary;
  // `available` and `reason` are set again after `headOf`, which leaves them out when all is well:
  // here they are in every reply. `connectedSystems` is counted from the summary when the
  // catalogue's own figure is 0 or absent.
  return {
    ...headOf(snapshot, '六格指标：接入系统数 / 设备台数 / 设备类型数 / 接入点位 / 系统覆盖 / 稳定率'),
    scale: summary.scale,
    scaleLabel: summary.scaleLabel,
    available: summary.available !== false,
    reason: summary.reason ?? null,
    engine: summary.engine ?? null,
    baseline: summary.baseline ?? { available: false },
    scope: summary.network,
    metrics: metricsOf(summary),
    cells: catalog.cells ?? NO_CELLS,
    breakdown: {
      byLevel: summary.byLevel,
      bySystem: Object.entries(summary.bySystem)
        .map(([code, record]) => ({ code, name: nameOfSystem(snapshot, code), ...record }))
        .sort((a, b) => b.devices - a.devices),
      byDeviceType: summary.byDeviceType ?? [],
    },
    catalog: {
      nodes: catalog.nodes,
      systems: catalog.systems,
      connectedSystems: catalog.connectedSystems || connectedSystems(summary),
      devices: catalog.devices,
      points: catalog.assets,
      connectedPoints: catalog.connected,
      stablePoints: catalog.stable,
      verifiedPoints: catalog.verified,
      pointsFailed: catalog.pointsFailed ?? 0,
      pointsCached: catalog.pointsCached ?? 0,
      pointsSkipped: Boolean(catalog.pointsSkipped),
      pointsPartial: Boolean(catalog.pointsPartial),
      pointsTtlHours: catalog.pointsTtlHours ?? null,
    },
    dataSource: summary.dataSource ?? null,
    sources: summary.sources ?? [],
    stress: Boolean(summary.stress),
    deviceScale: summary.deviceScale ?? 1,
  };
}

function metricsOf(summary: CatalogSummary): CatalogMetric[] {
  const { catalog, byDeviceType = [], systems } = summary;
  const { total, connected, na } = catalog.cells ?? NO_CELLS;
  // Cells that don't apply are taken off: 10 cells less 2 leave 8, and 6 connected ones make 75 %.
  // The floor of 1 gives 0 % for a network without cells, where zero by zero would be NaN.
  const expected = Math.max(1, total - na);
  // The points metric shows the stable points, not all connected ones. `stableRate` is already a
  // percentage and is only rounded, whereas coverage is worked out here.
  return [
    {
      key: 'systems',
      label: '接入系统',
      value: connectedSystems(summary),
      unit: '个',
      hint: '有成功取数记录的系统数 / 应有系统数（分母冻结）',
      total: systems.length,
    },
    {
      key: 'devices',
      label: '接入设备',
      value: catalog.devices,
      unit: '台',
      hint: 'L1 以上的设备实例数；台数按设备台账计，组设备按整组',
    },
    {
      key: 'deviceTypes',
      label: '设备类型',
      unit: '类',
      value: catalog.connectedDeviceTypes || byDeviceType.length,
      hint: '已接入的设备类型数，逐类台数见「系统与设备」',
    },
    {
      key: 'points',
      label: '接入点位',
      value: catalog.stable,
      unit: '个',
      hint: 'L2 稳定及以上状态的数据项数（深度指标，不等于台数）',
    },
    {
      key: 'coverage',
      label: '系统覆盖',
      value: toOneDecimal((connected * 100) / expected),
      unit: '%',
      hint: `已接 ${connected} / 应有 ${expected} 格（已扣 ${na} 个「不涉及」）`,
    },
    {
      key: 'stable',
      label: '稳定率',
      value: toOneDecimal(catalog.stableRate),
      unit: '%',
      hint: '近 7 天成功率 ≥99% 且新鲜度达标的数据项占比',
    },
  ];
}

function connectedSystems({ systems, bySystemDevice }: CatalogSummary): number {
  // Starts from the listed systems, so a device record under an unlisted code doesn't count and
  // the value can't exceed the metric's total. `rowOf` uses the same test for 'connected', which
  // keeps both views in step.
  return systems.filter(({ code }) => Object.hasOwn(bySystemDevice, code)).length;
}
