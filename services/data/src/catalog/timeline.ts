/*
 * Spreads the present number of points over fixed months to draw a growth curve. Only the total
 * comes from the snapshot; months, shares and events are constants.
 */
import type { CatalogTimeline } from '#contracts/catalog-views';
import { type CatalogSnapshot, headOf } from './snapshot.ts';

/** Each month's share of today's points. */
const SHARES: [month: string, percent: number][] = [
  ['2025-12', 2],
  ['2026-01', 2],
  ['2026-02', 3],
  ['2026-03', 4],
  ['2026-04', 5],
  ['2026-05', 6],
  ['2026-06', 8],
  ['2026-07', 9],
  ['2026-08', 11],
  ['2026-09', 13],
  ['2026-10', 15],
  ['2026-11', 22],
];

/**
 * The figures in these texts are fixed and don't follow the snapshot.
 */
const EVENTS: CatalogTimeline['events'] = [
  { at: '2026-01', type: 'system', title: '一号线 · 示范站/临湖站BAS、FAS 接入', delta: '环控 + 火灾报警' },
  { at: '2026-03', type: 'line', title: '一号线接入（32 站 + 31 区间）', delta: '+25,382 台设备' },
  { at: '2026-06', type: 'line', title: '九号线接入（27 站 + 26 区间）', delta: '+21,693 台设备' },
  { at: '2026-09', type: 'capability', title: '设备台账/告警事件能力上线', delta: '+2 能力' },
  {
    at: '2026-11',
    type: 'milestone',
    delta: '覆盖 89.0%',
    title: '本期：3 线 81 站 / 20 个系统 / 65,061 台设备在册',
  },
];

/** How the catalogue could have grown to what it is. Curve and events are a demonstration, whatever the source. */
export function buildTimeline(snapshot: CatalogSnapshot): CatalogTimeline {
  const total = snapshot.summary.catalog.assets;
  let cumulative = 0;
  const series = SHARES.map(([month, percent], index) => {
    // The shares add up to 100, but each month is rounded by itself, so the sum can miss the
    // total. With 5 points the last four months add 1 each and the others 0, which makes 4; the
    // last month therefore shows the total, 5, as its cumulative figure.
    const added = Math.round((total * percent) / 100);
    cumulative += added;
    return { month, added, cumulative: index === SHARES.length - 1 ? total : cumulative };
  });
  const definition = '接入演进：按月新增与累计（仿真曲线，事件为演示脚本）';
  return { ...headOf(snapshot, definition), scale: snapshot.summary.scale, series, events: EVENTS };
}
