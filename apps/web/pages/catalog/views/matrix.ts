/*
 * Draws the grid of stations against systems and, below it, the systems ordered by how many cells
 * they lack. The grid is built from `state.coverage`, with stations grouped by line and numbered
 * in the order in which they are drawn. Those numbers go into `data-row` and `data-column`, which
 * both the click handler and the arrow keys use to find a place. A place opens the drawer of its
 * cell, or the station's node when it is the station's name. Links from outside reach the same
 * code through `openFirstGap`.
 */
import { html, type TemplateResult } from 'lit';
import { guard } from 'lit/directives/guard.js';
import type { CatalogCoverage, CellFigures } from '#contracts/catalog-views';
import { openCellDrawer } from '../drawers/gaps.ts';
import { stateText } from '../drawers/labels.ts';
import { selectNode } from '../drawers/node.ts';
import { figure, pointCount, share } from '../figures.ts';
import { state } from '../state.ts';
import { focusSystem } from '../tab-row.ts';
import { moveInGrid } from './grid-keys.ts';
import { matrixLevel } from './matrix-level.ts';
import { noGaps } from './overview.ts';

type Station = CatalogCoverage['rows'][number];

/**
 * `guard` compares `state.coverage` by identity, so new coverage must arrive as a new object; a
 * change inside the old one would not be drawn. The gap list stands outside the guard because it
 * depends on `state.gaps`.
 */
export function matrix(): TemplateResult {
  // There are thousands of cells, and nothing but newer data changes them.
  return html`${guard([state.coverage], () => renderMatrix(state.coverage))}
    <section class="card">
      <header><h2>缺口统计（按系统）</h2><span class="hint">点一行定位系统</span></header>
      ${renderGapList()}
    </section>`;
}

function renderMatrix({ columns, rows, columnStats }: CatalogCoverage = EMPTY): TemplateResult {
  const cells = rows.flatMap((row) => row.cells);
  const count = (wanted: string) => cells.filter((cell) => cell.state === wanted).length;
  // Starts from 1, so an empty grid still has a usable maximum for the shades.
  const most = cells.reduce((found, { points }) => Math.max(found, points), 1);
  // Groups keep the order in which their lines first occur in the rows, and stations without a
  // line code share the group with the empty key.
  const lines = [...Map.groupBy(rows, ({ lineCode }) => lineCode ?? '')];
  // `data-row` counts in this order and not in that of `rows`. If the rows are A1, B1, A2, the
  // grid shows A1, A2, B1, and row 1 is A2.
  const stations = lines.flatMap(([, own]) => own);
  // One handler on the grid serves all its cells. Clicks on column heads, line heads or sums find
  // no `data-row` and do nothing.
  const open = ({ target }: Event) => {
    const place = (target as Element).closest<HTMLElement>('[data-row]');
    if (!place) return;
    const station = stations[Number(place.dataset.row)]!;
    openPlace(station, columns, Number(place.dataset.column));
  };
  // Runs on across the groups and is not reset for each line. That keeps it equal to the index in
  // `stations` and lets the up and down arrows cross from one line to the next.
  let at = 0;
  return html`
    <section class="card">
      <header>
        <h2>覆盖矩阵：车站 × 站级系统</h2>
        <span class="hint">已接 ${count('connected')} 格 · 未接 ${count('missing')} 格（置灰，可点）· 不涉及 ${count('na')} 格</span>
      </header>
      <p class="hint">行 = 车站（按线路分组）｜列 = 站级系统｜格内颜色深浅 = 点位数；<b class="solid">实心</b> 已接入 · <b>灰格 ×</b> 未接入（可点）· <b>斜纹</b> 不涉及（不计入分母；本批未启用，需业主车站结构资料）</p>
      <div class="matrix" role="grid" aria-label="车站与系统的覆盖情况" style="--columns:${columns.length}" @click=${open} @keydown=${moveInGrid}>
        <div class="columns" role="row">
          <span role="columnheader"><span class="unseen">车站</span></span>
          ${columns.map(({ system, name }) => html`<span role="columnheader" title=${name}>${system}</span>`)}
        </div>
        ${lines.map(
          ([line, own]) => html`
            <div class="line" role="row"><span role="rowheader">${line && `${line} 线 · `}${own.length} 站</span></div>
            ${own.map((station) => stationRow(station, at++, columns, most))}`,
        )}
        <div class="sums" role="row">
          <span role="rowheader">接通/应有</span>
          ${columnStats.map(
            ({ name, connected, missing, na }) =>
              html`<span role="gridcell" title="${name}：接 ${connected} / 缺 ${missing} / 不涉及 ${na}">${connected}/${connected + missing + na}</span>`,
          )}
        </div>
      </div>
    </section>`;
}

/**
 * Stands in until coverage is loaded, so the grid is drawn with its heads and no stations.
 */
const EMPTY = { columns: [], rows: [], columnStats: [] } as unknown as CatalogCoverage;

/** One stop for the Tab key; the arrow keys lead on from there. */
function stationRow(station: Station, at: number, columns: CatalogCoverage['columns'], most: number): TemplateResult {
  const { name, code, cells } = station;
  // The name sits in column -1, so the left arrow reaches it from column 0, and a click on it
  // finds no cell in `openPlace`.
  return html`
    <div role="row">
      <span role="rowheader" class="opens" data-row=${at} data-column="-1" tabindex=${at ? -1 : 0}><b>${name}</b> <span class="muted">${code}</span></span>
      ${cells.map(
        (cell, column) =>
          html`<span role="gridcell" class="cell ${lookOf(cell, most)}" data-row=${at} data-column=${column} tabindex="-1" title=${tipOf(cell, name, columns[column]?.name)}></span>`,
      )}
    </div>`;
}

/**
 * Any state other than `connected` and `na` looks like a missing cell. With 400 points in the
 * fullest cell, a connected one of 130 has a share of 0.325 and gets `l3`.
 */
function lookOf({ state, points }: CellFigures, most: number): string {
  if (state === 'connected') return matrixLevel(points, most);
  return state === 'na' ? 'na' : 'missing';
}

function tipOf({ state, devices, points }: CellFigures, station: string, system = ''): string {
  // A system that does not apply to the station has no figures to show, so the tip ends with its
  // state.
  const figures = state === 'na' ? '' : `\n设备 ${figure(devices)} 台 / 点位 ${pointCount(points)}`;
  return `${station} × ${system}\n状态：${stateText(state)}${figures}`;
}

function openPlace(station: Station, columns: CatalogCoverage['columns'], at: number): void {
  const [cell, column] = [station.cells[at], columns[at]];
  // Column -1 has neither cell nor system, which is how a click on the station's name ends up
  // here.
  if (!cell || !column) void selectNode(station.id);
  else openCellDrawer({ ...cell, station: station.name, system: column.system, systemName: column.name });
}

/** The first place where something is missing, as links from outside show it. */
export function openFirstGap(): void {
  // Searches the rows as they were delivered, not as they are grouped on screen. Without coverage
  // or without a gap nothing opens.
  const { rows = [], columns = [] } = state.coverage ?? {};
  const station = rows.find(({ cells }) => cells.some((cell) => cell.state === 'missing'));
  if (station) {
    const at = station.cells.findIndex((cell) => cell.state === 'missing');
    openPlace(station, columns, at);
  }
}

function renderGapList(): TemplateResult {
  // Sorts a copy, because the overview takes its first six gaps from the same array in the order
  // delivered.
  const groups = (state.gaps?.groups ?? []).toSorted((a, b) => b.cells.length - a.cells.length);
  if (!groups.length) return noGaps('真实源没有设备台账基准');
  // The longest list comes first after the sort, so it sets the scale for all bars.
  const most = groups[0]!.cells.length;
  return html`<ul class="gaps">${groups.map(
    ({ system, name, cells, devices, points }) => html`
      <li>
        <button type="button" class="quiet" @click=${() => focusSystem(system)}>
          <span class="grow">
            <b>${name}</b><span class="hint">应有 ${figure(devices)} 台 · 缺 ${figure(points)} 点位</span>
            <span class="bar-share warn"><i style="width:${share(cells.length, most, 4)}%"></i></span>
          </span>
          <span class="tag warn">缺 ${cells.length} 格</span>
        </button>
      </li>`,
  )}</ul>`;
}
