/*
 * Shows the connectors in a table, with a summary, a notice and the result of the last test around
 * it. Rows come from `source`, which keeps its answer until `forget` is called; when it reports a
 * refusal, lines are built from the catalogue's references instead. `data`, `tested` and `testing`
 * are shared by loading, testing and drawing, so a change to them shows only after a redraw.
 */
import { html, nothing } from 'lit';
import type { ProbeResult } from '#contracts/connector-health';
import type { CatalogEntry } from '#contracts/data-service';
import { dayAndTime, facts, titled, type View, whileBusy } from '#kit';
import type { ApiError } from '../api.ts';
import { type List, list } from '../list.ts';
import { toast } from '../say.ts';

import type { ConnectorData, Connectors } from './data.ts';
import { maintenanceLink, showStop } from './dialogs.ts';
import { connectorLine, type Line, referenceLines } from './lines.ts';

const REFERENCES_ONLY =
  '运行时连接器探测需要数据服务 DataAPIKEY；当前市场管理会话只注入管理令牌，因此这里只读展示目录引用。配置、凭据和启停请到环境/工程配置维护。';

/** The connectors and how their upstreams are; nothing is changed here. */
export function connectors(source: Connectors, catalog: List<CatalogEntry>, redraw: () => void): View & Reloaded {
  // Null until a first load succeeds; a later load that fails leaves the earlier answer, and its
  // summary, in place.
  let data: ConnectorData | null = null;
  let tested: { name: string; probe: ProbeResult } | null = null;
  // Ids rather than one flag, so that several connectors can be tested at once and each blocks
  // only its own button.
  const testing = new Set<string>();

  const lines = list<Line>({
    label: '连接器',
    key: ({ id }) => id,
    loading: '正在读取连接器并探测上游（约 1–5 秒）…',
    failed: '连接器加载失败：',
    // One refused probe is enough to set `refusal`, even if the list itself came. The table then
    // shows references only, and `found.rows` is not used.
    async load() {
      const found = await source.loadConnectorData();
      if (found.refusal && !catalog.rows.length) await catalog.load().catch(() => {}); // then nothing is known at all
      // Set before the lines are returned, because `emptyText` reads it to choose its words if
      // there are none.
      data = found;
      redraw();
      if (found.refusal) return referenceLines(catalog.rows);
      return found.rows.map((row) => connectorLine(row, source.successRate));
    },
    columns: [
      { title: '类型', value: ({ kind }) => kind },
      {
        title: '驱动',
        value: ({ name }) => name,
        cell: ({ name, more }) => html`<strong>${name}</strong><div class="hint">${more}</div>`,
      },
      { title: '目标地址', value: ({ address }) => address, class: 'address' },
      { title: '健康（最近心跳 / 成功率）', cell: ({ health }) => health(), class: 'long' },
      {
        title: '操作',
        class: 'actions',
        // The disabled button is what keeps a second test of the same id from starting; `test`
        // does not check for one itself. Lines made from references can be tested too, but
        // connectors without a configuration can't.
        cell: (line) => html`
          <button type="button" class="small" ?disabled=${!line.canTest || testing.has(line.id)} @click=${() => test(line)}>
            ${testing.has(line.id) ? '测试中…' : '测试连接'}
          </button>
          <button type="button" class="small" @click=${line.show}>查看配置</button>
          <button type="button" class="small danger" @click=${() => showStop(line.id, line.name)}>停用</button>`,
      },
    ],
    empty: () => html`<div class="page-state" data-state="empty"><p>${emptyText(data)}</p></div>`,
  });

  async function test({ id, name, row }: Line): Promise<void> {
    testing.add(id);
    lines.redraw();
    // A request that throws brings no duration, so the time is also taken here for the `catch`
    // branch.
    const since = performance.now();
    try {
      const probe = await source.test(id);
      // `note` changes the row that the line's `health` reads, so state and success rate follow at
      // the next redraw. A line from the catalogue has no row, and its result appears in the box
      // only. A probe with `ok` false is noted as well; a request that throws is not, and leaves
      // the rate as it was.
      if (row) source.note(row, probe);
      tested = { name, probe };
      const status = probe.status === undefined ? '' : ` · HTTP ${probe.status}`;
      toast(`测试连接${probe.ok ? '成功' : '失败'}${status} · ${probe.elapsedMs} ms`, probe.ok ? 'ok' : 'bad');
    } catch (error) {
      const { message, status, body } = error as ApiError;
      const elapsedMs = Math.round(performance.now() - since);
      // The service's own code comes first: a body with only `reason` 'timeout' gives 'timeout',
      // and no body at all gives 'request_failed'.
      const code = body?.error || body?.reason || 'request_failed';
      tested = { name, probe: { ok: false, status: status || undefined, elapsedMs, code, error: message } };
      toast(`测试连接失败 · HTTP ${status || '—'} · ${elapsedMs} ms`, 'bad');
    }
    // Reached after success and failure alike, since the `catch` does not throw again; otherwise
    // the button would stay disabled.
    testing.delete(id);
    lines.redraw();
    // The table has its own redraw; this one is for the page, where the box with `tested` stands.
    redraw();
  }

  async function reload(): Promise<void> {
    // Has to come before the load, which would otherwise get the kept answer and ask no upstream.
    source.forget();
    await lines.load().catch(() => {}); // the table itself says why
  }

  return {
    id: 'connectors',
    label: '连接器',
    // Does not forget first, so coming back shows the kept answer without probing again.
    enter: () => void lines.load().catch(() => {}),
    reload,
    forget: source.forget,
    draw: () =>
      titled({
        title: '连接器',
        hint: '类型 / 驱动 / 目标地址 / 健康与最近心跳；配置只读，凭据在环境/工程配置里维护。',
        tools: html`
          ${maintenanceLink('去环境/工程配置维护 ↗')}
          <button type="button" @click=${whileBusy(reload)}>刷新</button>`,
        content: html`
          ${data ? html`<p class="hint">${summaryOf(data, lines.rows.length)}</p>` : nothing}
          ${noticeOf(data)}
          ${lines.element}
          ${tested ? testBox(tested.name, tested.probe) : nothing}`,
      }),
  };
}

/** A view that keeps what it has loaded. */
export interface Reloaded {
  reload: () => Promise<void>;
  /** Lets it ask anew when somebody comes to it. */
  forget: () => void;
}

/**
 * With 5 connectors, 4 of them configured and 3 of those well, it says '5 个连接器 · 正常 3/4'. After a
 * refusal the count is that of the lines in the table, as `rows` is not what they were made from.
 */
function summaryOf({ rows, refusal, asOf }: ConnectorData, shown: number): string {
  if (refusal) return `${shown} 个连接器（目录引用）`;
  const configured = rows.filter((row) => row.configured);
  const healthy = configured.filter(({ probe }) => probe?.ok);
  return `${rows.length} 个连接器 · 正常 ${healthy.length}/${configured.length} · 探测于 ${dayAndTime(asOf)}`;
}

/**
 * A refusal goes first: its notice explains the whole table, and gaps in single configurations are
 * then not listed.
 */
function noticeOf(data: ConnectorData | null): unknown {
  if (data?.refusal) return html`<p class="notice">${REFERENCES_ONLY}</p>`;
  const missing = (data?.rows ?? []).filter(({ configured }) => !configured);
  if (!missing.length) return nothing;
  const reasons = missing.map(({ id, reason }) => `${id}（${reason || '缺配置'}）`);
  return html`<p class="notice">未配置：${reasons.join('；')}。凭据与地址请在环境/工程配置里维护。</p>`;
}

function emptyText(data: ConnectorData | null): string {
  return data?.refusal
    ? '还没有连接器引用。到环境/工程配置维护里添加数据源后，目录条目会引用到它。'
    : '数据服务里还没有连接器。到环境/工程配置维护里添加数据源。';
}

/**
 * The message is preferred to the code, and '—' stands where there is neither, as after a test
 * that went well. A duration of 0 is still shown as '0 ms'.
 */
function testBox(name: string, { ok, status, elapsedMs, error, code }: ProbeResult): unknown {
  const tone = ok ? 'good' : 'fault';
  return html`
    <section class="card" role="status">
      <h3>最近一次测试连接：${name || '连接器'}</h3>
      ${facts([
        ['结果', html`<span class=${tone}>${ok ? '成功' : '失败'}</span>`],
        ['状态码', status],
        ['耗时', elapsedMs === undefined ? '—' : `${elapsedMs} ms`],
        ['错误原文', html`<span class=${ok ? '' : tone}>${error || code || '—'}</span>`],
      ])}
    </section>`;
}
