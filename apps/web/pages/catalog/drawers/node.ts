/*
 * Loads one place of the network and shows it in the drawer, with its facts above a table of its
 * systems. Loading by id ends in the same drawing function that takes a detail already at hand.
 * Totals come from the reply's stats or, without those, from adding up the cells.
 */
import { html } from 'lit';
import type { CatalogNodeDetail } from '#contracts/catalog-views';
import { facts, failureText, latest } from '#kit';
import { catalogNode } from '../../data/station/catalog.ts';
import { figure, percent, pointCount } from '../figures.ts';
import { state } from '../state.ts';
import { toast } from '../toast.ts';
import { openDrawer } from './drawer.ts';
import { stateText } from './labels.ts';

const TYPES: Record<string, string> = {
  STATION: '车站',
  SECTION: '区间',
  DEPOT: '车辆段',
  PARKING: '停车场',
  SUBSTATION: '主变电所',
  OCC: '控制中心',
  LINE: '线路',
  NETWORK: '线网',
};

const newest = latest();

/** Shows a station or another place of the network. */
export async function selectNode(id: string): Promise<void> {
  // A later selection aborts this signal. The request itself doesn't get it and runs on, but its
  // late reply is dropped and can't cover the newer place.
  const signal = newest();
  const reply = await catalogNode(id, state.scale);
  if (signal.aborted) return;
  if (reply.ok) openNodeDrawer(reply.data);
  else toast(`加载节点失败：${failureText(reply, '读取失败')}`, 'bad');
}

export function openNodeDrawer(node: CatalogNodeDetail): void {
  const { name, type, code, path, stats, attrs = {}, cells } = node;
  // The sums stand in for stats as a whole, not field by field. They hold no coverage, so that
  // shows as a dash. Inside stats, cells is a number, hence the new name beside the list.
  const { devices, assets, cellsConnected = 0, cells: all, systems = 0, coverage } = stats ?? sumOf(cells);
  const { transfer, openedAt, note } = attrs;
  const values: [string, unknown][] = [
    ['类型', TYPES[type] ?? type],
    ['编码', code],
    ['路径', path],
    ['设备 / 点位', `${figure(devices)} 台 / ${pointCount(assets)} 个`],
    ['覆盖系统', `${cellsConnected} / ${all ?? systems}`],
    ['稳定率', percent(coverage)],
  ];
  // False is an answer and is shown as 否; just undefined leaves the row out.
  if (transfer !== undefined) values.push(['换乘', transfer ? '是（换乘线路未逐一列全）' : '否']);
  if (openedAt) values.push(['开通', openedAt]);
  if (note) values.push(['备注', note]);
  openDrawer({
    title: name,
    subtitle: `${type} · ${code}`,
    body: () => html`
      ${facts(values)}
      <h3>系统分布</h3>
      <table>
        <thead><tr><th>系统</th><th>状态</th><th class="number">设备</th><th class="number">点位</th></tr></thead>
        <tbody>${cells.map(cellRow)}</tbody>
      </table>
      <p class="hint">目录只展示元数据与计数；明细值需通过能力 API 并在授权范围内查看。</p>`,
  });
}

/** Only simulated places come with figures of their own. */
function sumOf(cells: CatalogNodeDetail['cells']): Partial<NonNullable<CatalogNodeDetail['stats']>> {
  // Systems that don't apply here count neither as connected nor in the total: one connected, one
  // na and one other cell give 1 / 2.
  const own = cells.filter(({ state }) => state !== 'na');
  const sum = (key: 'devices' | 'points') => own.reduce((total, cell) => total + cell[key], 0);
  const connected = own.filter(({ state }) => state === 'connected').length;
  return { devices: sum('devices'), assets: sum('points'), cellsConnected: connected, cells: own.length };
}

function cellRow({ name, state, devices, points }: CatalogNodeDetail['cells'][number]) {
  // A dash, because a 0 would read as a system that belongs here but has no devices.
  const isAbsent = state === 'na';
  return html`<tr>
    <td>${name}</td><td>${stateText(state)}</td>
    <td class="number">${isAbsent ? '—' : figure(devices)}</td><td class="number">${isAbsent ? '—' : pointCount(points)}</td>
  </tr>`;
}
