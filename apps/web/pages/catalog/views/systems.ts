/*
 * Draws the table of systems, in which a connected one unfolds into its device types and a missing
 * one opens a drawer. The filter and the set of unfolded systems live in the page state, so they
 * outlast redraws and changes of tab. Each system's row carries `data-system`, by which
 * `focusSystem` finds it from the other views. The figures come from the systems list, with the
 * coverage as a second source for the cell counts.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { CellState } from '#contracts/catalog';
import type { CatalogDeviceType, CatalogSystemRow } from '#contracts/catalog-views';
import { pageState, statusTag } from '#kit';
import { openDeviceTypeDrawer } from '../drawers/device-type.ts';
import { openSystemDrawer } from '../drawers/gaps.ts';
import { figure, pointCount, share } from '../figures.ts';
import { change, state } from '../state.ts';

export function renderSystems(): TemplateResult {
  const all = state.systems?.rows ?? [];
  // The filter narrows only the rows. The counts in the head and the scale of the bars come from
  // all systems, so they stay the same when it is switched.
  const rows = state.onlyMissing ? all.filter((row) => row.state === 'missing') : all;
  const connected = all.filter((row) => row.state === 'connected').length;
  // The 1 keeps the maximum usable when there are no systems or none has devices; `Math.max` of
  // nothing would be -Infinity.
  const most = Math.max(1, ...all.map(({ devices }) => devices));
  // Rows are keyed by system code, so codes must be unique. Switching the filter then moves or
  // removes a system's rows instead of filling them with the data of another system.
  return html`
    <section class="card">
      <header>
        <h2>系统与设备构成</h2>
        <span class="hint grow">${connected} 个已接入 / ${all.length - connected} 个未接入（置灰）</span>
        <button type="button" class="small" aria-pressed=${state.onlyMissing} @click=${() => change({ onlyMissing: !state.onlyMissing })}>只看未接入</button>
      </header>
      <div class="scroll">
        <table class="systems">
          <thead>
            <tr>
              <th><span class="unseen">展开</span></th><th>系统</th><th>层级</th><th class="number">设备（台）</th>
              <th class="number">点位（个）</th><th>覆盖格（接/缺/不涉及）</th><th>状态</th><th>台数分布</th>
            </tr>
          </thead>
          <tbody>
            ${repeat(
              rows,
              ({ code }) => code,
              (row) => (row.state === 'missing' ? missingRow(row) : connectedRows(row, most)),
            )}
          </tbody>
        </table>
      </div>
      ${rows.length ? nothing : pageState({ state: 'empty', text: all.length ? '没有未接入的系统' : '目录里还没有系统' })}
    </section>
  `;
}

/**
 * The button has no handler of its own: its click bubbles up to the row. It is there so that the
 * keyboard can reach and open the row too.
 */
function missingRow(row: CatalogSystemRow): TemplateResult {
  return html`
    <tr class="opens absent" data-system=${row.code} @click=${() => openSystemDrawer(row)}>
      <td title="未接入">🔒</td>
      <td><button type="button" class="link">${row.name}</button> <span class="muted">${row.code}</span></td>
      <td>${row.levelName}</td><td class="number">—</td><td class="number">—</td><td>—</td>
      <td>${statusTag('plain', '未接入')}</td><td></td>
    </tr>`;
}

/**
 * Returns the system's row together with those of its types, so both belong to the same key in the
 * table. As in a missing row, the button relies on the row's handler; a second one on it would
 * fold the system up again at once.
 */
function connectedRows(row: CatalogSystemRow, most: number): TemplateResult {
  const { code, name, levelName, devices, points } = row;
  const { connected, missing, na } = cellsOf(row);
  const isOpen = state.expanded.has(code);
  return html`
    <tr class="opens" data-system=${code} @click=${() => unfold(code)}>
      <td aria-hidden="true">${isOpen ? '▾' : '▸'}</td>
      <td><button type="button" class="link" aria-expanded=${isOpen}>${name}</button> <span class="muted">${code}</span></td>
      <td>${levelName}</td><td class="number">${figure(devices)}</td><td class="number">${pointCount(points)}</td>
      <td>${connected} / ${missing} / ${na}</td>
      <td>${statusTag('ok', '已接入')}</td>
      <td>${bar(share(devices, most))}</td>
    </tr>
    ${isOpen ? row.deviceTypes.map((type) => typeRow(row, type)) : nothing}`;
}

/** What is read from the engine counts a system's cells in the coverage alone. */
function cellsOf({ code, cells }: CatalogSystemRow): Record<CellState, number> {
  const column = state.coverage?.columnStats.find(({ system }) => system === code);
  // A total of 0 means that the row brings no counts. If the coverage column then has 12
  // connected, 3 missing and 0 not applicable, the table shows 12 / 3 / 0. Without such a column
  // the zeros stay.
  return cells.total ? cells : (column ?? cells);
}

function typeRow(system: CatalogSystemRow, type: CatalogDeviceType): TemplateResult {
  const { name, fieldsPerDevice, devices, points, nodes } = type;
  // The first type is the measure for the bars of all types in this system, so they compare with
  // each other and not with the bars of the systems.
  const most = system.deviceTypes[0]?.devices ?? 1;
  return html`
    <tr class="opens type" title="点开看设备清单与实时状态" @click=${() => openDeviceTypeDrawer(system, type)}>
      <td></td>
      <td><button type="button" class="link">${name}</button></td>
      <td class="muted">${fieldsPerDevice ? `${fieldsPerDevice} 字段/台` : ''} · 点开看设备</td>
      <td class="number">${figure(devices)}</td><td class="number">${pointCount(points)}</td>
      <td colspan="2">分布 ${figure(nodes)} 个节点</td>
      <td>${bar(share(devices, most))}</td>
    </tr>`;
}

function bar(percent: number): TemplateResult {
  return html`<span class="bar-share"><i style="width:${percent}%"></i></span>`;
}

function unfold(code: string): void {
  // `delete` tells whether the code was in the set: if so the system is now folded, if not it is
  // added. The set is changed in place, so `change` needs no argument and only redraws.
  if (!state.expanded.delete(code)) state.expanded.add(code);
  change();
}
