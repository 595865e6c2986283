/*
 * Sums up the loaded catalog in four lists: the largest systems, the device types with the most
 * points, the first gaps and the latest events. All of it is computed from `state` at each
 * drawing, and nothing is kept here. Rows for systems and gaps lead to the systems tab through
 * `focusSystem`. The event names, the demo tag and the text for an absence of gaps are shared with
 * the other views.
 */
import { html, type TemplateResult } from 'lit';
import { figure, pointCount, share } from '../figures.ts';
import { state } from '../state.ts';
import { focusSystem, openTab } from '../tab-row.ts';

/**
 * Keys are the event types as they occur in the data; `eventType` shows a type that is not listed
 * here under its raw name.
 */
const EVENT_TYPES: Record<string, string> = {
  system: '系统接入',
  line: '新线开通',
  capability: '能力上线',
  milestone: '里程碑',
};

export function eventType(type: string): string {
  return EVENT_TYPES[type] ?? type;
}

export function overview(): TemplateResult {
  // Takes up to eight events from the end of the list and puts the last one first. `slice` makes a
  // copy, so `reverse` leaves the order in `state` alone, on which the timeline relies.
  const events = (state.timeline?.events ?? []).slice(-8).reverse();
  return html`
    <section class="card">
      <header><h2>系统数据资产</h2><span class="hint">按设备量排序 · 点系统看设备类型与点位</span></header>
      ${renderAssetBars()}
    </section>
    <section class="card">
      <header><h2>设备类型分布</h2><span class="hint">按点位数</span></header>
      ${renderTypeBars()}
      <header>
        <h2>未接入 / 缺口</h2>
        <button type="button" class="link" @click=${() => openTab('systems')}>全部缺口 →</button>
      </header>
      ${renderGapTop()}
    </section>
    <section class="card whole">
      <header><h2>最近接入事件</h2>${demoTag()}<span class="hint">${events.length ? `${events.length} 条最近事件` : '暂无接入事件'}</span></header>
      ${
        events.length
          ? html`<ul class="events">${events.map(
              ({ at, type, title, delta }) => html`
                <li><i class="dot on"></i><div class="grow"><b>${title}</b><p class="hint">${at} · ${delta}</p></div><span class="tag">${eventType(type)}</span></li>`,
            )}</ul>`
          : html`<p class="hint">时间轴暂无事件</p>`
      }
    </section>
  `;
}

/** The events are invented, and so is the curve, also where all other figures are the station's own. */
export function demoTag(): TemplateResult {
  return html`<span class="tag" title=${state.timeline?.definition ?? ''}>演示数据</span>`;
}

/**
 * Keeps every system that is not marked `missing`. The result is a new array, so callers may sort
 * it.
 */
function connected() {
  return (state.systems?.rows ?? []).filter((row) => row.state !== 'missing');
}

function renderAssetBars(): TemplateResult {
  // Systems without devices are dropped first, so the top row has more than 0 devices and can
  // serve as full width for the others.
  const rows = connected()
    .filter(({ devices }) => devices > 0)
    .sort((a, b) => b.devices - a.devices);
  if (!rows.length) return html`<p class="hint">暂无可展示的已接入系统</p>`;
  return html`<ul class="bars">${rows.slice(0, 14).map(
    ({ code, name, devices, points }) => html`
      <li>
        <button type="button" class="quiet" title="点击查看设备类型" @click=${() => focusSystem(code)}>
          ${barRow(html`${name} <span class="muted">${code}</span>`, share(devices, rows[0]!.devices), devices, points)}
        </button>
      </li>`,
  )}</ul>`;
}

interface TypeSum {
  name: string;
  devices: number;
  points: number;
}

/**
 * Here the bars compare points, while those of the systems compare devices. Both kinds of row
 * print both figures.
 */
function renderTypeBars(): TemplateResult {
  const types = typeSums().slice(0, 10);
  if (!types.length) return html`<p class="hint">暂无设备类型数据</p>`;
  return html`<ul class="bars">${types.map(
    ({ name, devices, points }) => html`<li>${barRow(name, share(points, types[0]!.points), devices, points)}</li>`,
  )}</ul>`;
}

/** Types of the same name are one, whichever system they belong to. */
function typeSums(): TypeSum[] {
  // Keyed by the shown name, with the code as a fallback. A type with 12 devices and 40 points in
  // one system and 8 and 60 in another becomes one row of 20 devices and 100 points.
  const sums = new Map<string, TypeSum>();
  for (const type of connected().flatMap(({ deviceTypes }) => deviceTypes ?? [])) {
    const name = type.name || type.code || '未命名类型';
    const sum = sums.get(name) ?? { name, devices: 0, points: 0 };
    // A missing or unreadable figure counts as 0; otherwise a single one would turn the whole sum
    // into NaN.
    sum.devices += Number(type.devices) || 0;
    sum.points += Number(type.points) || 0;
    sums.set(name, sum);
  }
  // The filter works on the sums, so an entry without devices still adds its points to a type that
  // has devices elsewhere.
  return [...sums.values()].filter(({ devices }) => devices > 0).sort((a, b) => b.points - a.points);
}

/**
 * The caller works out the percentage, since only it knows which figure the bar compares and what
 * the largest value is.
 */
function barRow(name: unknown, percent: number, devices: number, points: number): TemplateResult {
  return html`
    <span class="cut">${name}</span>
    <span class="bar-share"><i style="width:${percent}%"></i></span>
    <span class="number">${figure(devices)} 台 · ${pointCount(points)} 点</span>`;
}

function renderGapTop(): TemplateResult {
  // The first six in the order delivered, while the matrix view sorts by the number of cells.
  const groups = (state.gaps?.groups ?? []).slice(0, 6);
  if (!groups.length) return noGaps('真实源只统计已接入，没有「应有未接」的设备台账基准');
  return html`<ul class="gaps">${groups.map(
    ({ system, name, cells, devices, points }) => html`
      <li>
        <button type="button" class="quiet" @click=${() => focusSystem(system)}>
          <span class="grow"><b>${name}</b><span class="hint">${cells.length} 个节点未接入 · 应有 ${figure(devices)} 台</span></span>
          <span class="tag warn">缺 ${figure(points)} 点位</span>
        </button>
      </li>`,
  )}</ul>`;
}

/** Without a ledger of what should be there, nothing can be missing. */
export function noGaps(reason: string): TemplateResult {
  // Only an explicit `false` leads to the given reason. While the stats are still unknown, an
  // empty list reads as 没有缺口.
  const [title, text] = state.stats?.simulated === false ? ['不做缺口分析', reason] : ['没有缺口', '全部系统已接入'];
  return html`<p><b>${title}</b><br><span class="hint">${text}</span></p>`;
}
