/*
 * Draws the cumulative points as an SVG curve with the events marked on it, and lists the same
 * events below. The chart appears only if at least one month has points; otherwise a text tells an
 * uncounted series from an empty one. Positions are computed in fixed units, which the `viewBox`
 * fits to the space on the page.
 */
import { html, svg, type TemplateResult } from 'lit';
import type { CatalogTimeline } from '#contracts/catalog-views';
import { pageState } from '#kit';
import { state } from '../state.ts';
import { demoTag, eventType } from './overview.ts';

const SIZE = { width: 900, height: 250 };
const MARGIN = { left: 54, right: 20, top: 18, bottom: 30 };
/**
 * SVG counts y downwards, so this is the lower edge of the plot: 250 - 30 = 220.
 */
const BASELINE = SIZE.height - MARGIN.bottom;
/**
 * Comes to 826 by 202 units.
 */
const PLOT = { width: SIZE.width - MARGIN.left - MARGIN.right, height: BASELINE - MARGIN.top };

export function timeline(): TemplateResult {
  const { series = [], events = [] } = state.timeline ?? {};
  const isCounted = series.some(({ cumulative }) => cumulative > 0);
  return html`
    <section class="card">
      <header><h2>接入演进</h2>${demoTag()}<span class="hint">累计点位（阶梯面积）+ 里程碑</span></header>
      ${isCounted ? renderTimeline(series, events) : pageState({ state: 'empty', text: series.length ? '设备太多，没有统计点位' : '还没有接入记录' })}
    </section>
    <section class="card">
      <header><h2>里程碑</h2>${demoTag()}</header>
      <ol class="milestones">
        ${events.map(
          ({ at, type, title, delta }) =>
            html`<li><b>${title}</b><p class="hint">${eventType(type)} ${at} · ${delta}</p></li>`,
        )}
      </ol>
    </section>`;
}

function renderTimeline(series: CatalogTimeline['series'], events: CatalogTimeline['events']): TemplateResult {
  const most = Math.max(1, ...series.map(({ cumulative }) => cumulative));
  // Spreads the months over the full width: with 12 of them the first is at 54 and the last at
  // 880. The lower bound of 1 avoids dividing by zero for a single month, which lands at the left
  // edge.
  const x = (at: number) => MARGIN.left + (at * PLOT.width) / Math.max(1, series.length - 1);
  // Turns the axis round: 0 lies at 220, half the maximum at 119 and the maximum at 18.
  const y = (value: number) => BASELINE - (value / most) * PLOT.height;
  const points = series.map(({ cumulative }, at) => `${x(at)},${y(cumulative)}`).join(' ');
  const last = series.length - 1;
  // An event is marked only if its `at` equals a month of the series exactly; others appear just
  // in the list.
  const marked = new Set(events.map(({ at }) => at));
  return html`
    <svg class="chart" viewBox="0 0 ${SIZE.width} ${SIZE.height}" role="img" aria-label="接入演进">
      ${[0, most / 2, most].map(
        (value) => svg`
          <line class="grid" x1=${MARGIN.left} x2=${SIZE.width - MARGIN.right} y1=${y(value)} y2=${y(value)} />
          <text x=${MARGIN.left - 8} y=${y(value) + 4} text-anchor="end">${axisLabel(value)}</text>`,
      )}
      <polygon class="area" points="${x(0)},${BASELINE} ${points} ${x(last)},${BASELINE}" />
      <polyline class="curve" points=${points} />
      <line class="axis" x1=${MARGIN.left} x2=${SIZE.width - MARGIN.right} y1=${BASELINE} y2=${BASELINE} />
      ${series.map(
        ({ month, cumulative }, at) => svg`
          ${marked.has(month) ? svg`<line class="mark-line" x1=${x(at)} x2=${x(at)} y1=${y(cumulative)} y2=${BASELINE} />` : ''}
          <circle cx=${x(at)} cy=${y(cumulative)} r="3" />
          ${at % 2 === 0 || at === last ? svg`<text x=${x(at)} y=${SIZE.height - 8} text-anchor="middle">${month.slice(2)}</text>` : ''}`,
      )}
    </svg>`;
}

/** In ten thousands from there on. */
function axisLabel(value: number): string {
  // 9,999 stays as it is, 14,999 becomes 1万 and 15,000 becomes 2万.
  return value >= 10_000 ? `${Math.round(value / 10_000)}万` : String(value);
}
