/*
 * Fills the drawer for a system that isn't connected, or for one system at one station. Both views
 * are built from the row or cell handed in, without a request, and where data is lacking they
 * offer a work order for demonstration.
 */
import { html } from 'lit';
import type { CatalogSystemRow, CellFigures } from '#contracts/catalog-views';
import { facts } from '#kit';
import { figure, pointCount } from '../figures.ts';
import { toast } from '../toast.ts';
import { openDrawer } from './drawer.ts';
import { stateLabel, stateText } from './labels.ts';

/** A system that isn't connected. */
export function openSystemDrawer({ name, code, levelName, cells }: CatalogSystemRow): void {
  // The text always says that 0 cells are connected, so this is only for systems without a single
  // connected one. Missing `cells` count as 0 in total.
  openDrawer({
    title: name,
    subtitle: `${code} · ${levelName} · 未接入`,
    body: () => html`
      <p class="hint">该系统在目录里已登记，但还没有成功取数记录，因此整行置灰、不计入接入系统数。</p>
      ${facts([
        ['层级', levelName],
        ['覆盖格', `${cells?.total ?? 0} 格应有，0 格接入`],
        ['接入前置', '确认业主侧该系统接口/代理可达 → 配端点路由 → 注册能力 → 跑通一次取数'],
      ])}
      ${workOrder(name)}`,
  });
}

/** One system at one station. */
interface MatrixCell extends CellFigures {
  station: string;
  system: string;
  systemName: string;
}

export function openCellDrawer(cell: MatrixCell): void {
  const { station, system, systemName, state, devices, points } = cell;
  openDrawer({
    title: `${station} × ${systemName}`,
    subtitle: `目录条目 · ${stateText(state)}`,
    body: () => html`
      <p>${stateLabel(state)}</p>
      ${facts([
        ['车站', station],
        ['系统', `${systemName}（${system}）`],
        ['设备 / 点位', state === 'na' ? '—' : `${figure(devices)} 台 / ${pointCount(points)} 个`],
      ])}
      ${nextStep(cell)}`,
  });
}

/**
 * Any state other than `connected` and `na` ends in the last branch, the only one here with a work
 * order.
 */
function nextStep({ state, station, systemName }: MatrixCell) {
  if (state === 'connected') {
    return html`<p class="hint">已接入。查看明细值需要能力 API 授权（设备 ${station} × ${systemName}）。</p>`;
  }
  if (state === 'na') {
    return html`<p class="hint">该站本来就不涉及这个系统（如高架站无防淹门），不计入覆盖率分母。</p>`;
  }
  return html`
    <p class="hint">该站该系统应有数据但当前没有成功取数记录：置灰但仍可点。<br>建议：确认接入范围 → 配端点 → 跑通一次取数 → 状态自动升为已接入。</p>
    ${workOrder(`${station} × ${systemName}`, '（演示）')}`;
}

/**
 * The click only shows a message; no order is created or stored.
 */
function workOrder(name: string, remark = '（演示，未落库）') {
  return html`<button type="button" @click=${() => toast(`已生成接入工单：${name}${remark}`)}>生成接入工单（演示）</button>`;
}
