/*
 * Gathers the missing cells of a catalogue snapshot by system and writes them out as a CSV or
 * Markdown list. Both forms start from `buildGaps`, flatten its groups with `gapRows`, and add the
 * notice from `absence` when the source couldn't be read.
 */
import { csvLine } from '#common';
import type { CatalogGaps, GapGroup, GapRow } from '#contracts/catalog-views';
import { type CatalogSnapshot, headOf, nameOfLevel, nameOfSystem } from './snapshot.ts';

const HOW_TO = '按该系统的北向接口/物联组件接入，接入后在目录登记并做 24h 连通验证';

/**
 * The order of the keys is the order of the CSV columns, for the heading and the cells alike. The
 * type demands a heading for each field of `GapRow`.
 */
const COLUMNS: Record<keyof GapRow, string> = {
  system: '系统',
  systemName: '系统名',
  nodeCode: '节点编码',
  nodeName: '节点名称',
  nodeType: '节点类型',
  shouldDevices: '应有台数',
  shouldPoints: '应有点位',
  howTo: '建议接入方式',
};

/** The cells that should be connected and aren't, by system. */
export function buildGaps(snapshot: CatalogSnapshot): CatalogGaps {
  const { summary, nodeById } = snapshot;
  const missing = snapshot.cells.filter(({ state }) => state === 'missing');
  const groups = new Map<string, GapGroup>();
  for (const { nodeId, system, devices, assets: points = 0 } of missing) {
    const node = nodeById.get(nodeId);
    if (!node) continue;
    const { code, name, type } = node;
    const group = groups.get(system) ?? {
      system,
      name: nameOfSystem(snapshot, system),
      cells: [],
      devices: 0,
      points: 0,
    };
    // For a system already met this puts the same object back, so the sums below build up in
    // place: cells of 10 and 5 points make a group of 15.
    groups.set(system, group);
    group.cells.push({ nodeId, code, name, type, devices, points });
    group.devices += devices;
    group.points += points;
  }
  // Groups with the most points come first. `insufficient` names the systems that have no entry at
  // all in `bySystemDevice`; an entry of 0 would keep a system out of it. `Object.hasOwn` keeps
  // inherited names such as `constructor` from passing for entries.
  return {
    ...headOf(snapshot, '缺口清单：应有未接的（节点 × 系统）格子，可导出接入工单'),
    scale: summary.scale,
    totalCells: missing.length,
    systems: groups.size,
    groups: [...groups.values()].sort((a, b) => b.points - a.points),
    insufficient: summary.systems
      .filter(({ code }) => !Object.hasOwn(summary.bySystemDevice, code))
      .map(({ code, name, level }) => ({ code, name, level, levelName: nameOfLevel(level) })),
  };
}

export function gapRows({ groups }: CatalogGaps): GapRow[] {
  return groups.flatMap(({ system, name, cells }) =>
    cells.map((cell) => ({
      system,
      systemName: name,
      nodeCode: cell.code,
      nodeName: cell.name,
      nodeType: cell.type,
      shouldDevices: cell.devices,
      shouldPoints: cell.points,
      howTo: HOW_TO,
    })),
  );
}

/** Begins with the mark by which spreadsheets know its letters. */
export function buildGapsCsv(snapshot: CatalogSnapshot): string {
  const gaps = buildGaps(snapshot);
  const columns = Object.keys(COLUMNS) as (keyof GapRow)[];
  // Heading, rows and notice all go through this, so `noFormulas` holds for each cell of the file.
  const line = (values: unknown[]) => csvLine(values, { noFormulas: true });
  const lines = [
    line(Object.values(COLUMNS)),
    ...gapRows(gaps).map((row) => line(columns.map((column) => row[column]))),
    ...absence(gaps).map((text) => line([text])),
  ];
  return `\uFEFF${lines.join('\r\n')}\r\n`;
}

export function buildGapsMd(snapshot: CatalogSnapshot): string {
  const gaps = buildGaps(snapshot);
  return [
    `# 数据接入缺口清单（${gaps.scale} 档）`,
    '',
    `- 未接入格子：**${gaps.totalCells}** 个，涉及系统 **${gaps.systems}** 个`,
    `- 生成时间：${new Date().toISOString()}`,
    ...absence(gaps).map((text) => `- ${text}`),
    '',
    '| 系统 | 节点 | 类型 | 应有台数 | 应有点位 | 建议接入方式 |',
    '|---|---|---|---:|---:|---|',
    ...gapRows(gaps).map(
      (row) =>
        `| ${row.system} ${row.systemName} | ${row.nodeName}（${row.nodeCode}） | ${row.nodeType} | ${row.shouldDevices} | ${row.shouldPoints} | ${row.howTo} |`,
    ),
    '',
  ].join('\n');
}

/** A file is read without the page around it, so an empty one says itself that it isn't the whole truth. */
function absence({ available, reason }: CatalogGaps): string[] {
  // Compared with `false` itself: a snapshot that leaves `available` out gets no notice.
  return available === false ? [`物联组件读不到，这份清单不完整：${reason}`] : [];
}
