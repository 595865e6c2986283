/*
 * Probes the connectors' upstreams and draws the result as a table with a summary line. A full
 * probe replaces `state.conn`, while a probe of a single connector merges its reply into the row
 * already held there. What is running or has failed lives in `probing`, outside the page state, so
 * each change to it needs a `change()` to become visible. Drawing checks a running probe first,
 * then a fault, and only then the data.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { asRecord } from '#common/text';
import type { ConnectorProbe } from '#contracts/connector-health';
import { clockSeconds, failureText, orDash, pageState, statusTag } from '#kit';
import { connectorHealth, connectorsHealth } from '../../data/station/connectors.ts';
import { figure } from '../figures.ts';
import { replyFault } from '../reply-fault.ts';
import { change, state } from '../state.ts';
import { toast } from '../toast.ts';

/** The tab's own: whether it is probing, why the last full probe failed, and which connectors are asked alone. */
const probing = { now: false, fault: '', alone: new Set<string>() };

/**
 * While a full probe runs the table gives way to a loading text, so no single probe can be started
 * from a row during that time.
 */
export function connectors(): TemplateResult {
  return html`
    <section class="card">
      <header>
        <h2>连接器健康</h2>
        <span class="hint grow" role="status">${summary()}</span>
        <button type="button" ?disabled=${probing.now} @click=${loadConnectors}>全部探测</button>
      </header>
      ${probing.now ? pageState({ state: 'loading', text: '正在探测连接器（真的打一次上游，约 1–5 秒）…' }) : renderConnectors()}
    </section>`;
}

/** Really asks the upstream of every connector: one that is configured need not be healthy. */
export async function loadConnectors(): Promise<void> {
  // The tab, its button and the page's refresh button can all lead here. `connLoaded` stays false
  // until the first probe ends, so without this check leaving the tab and coming back would start
  // a second one.
  if (probing.now) return;
  probing.now = true;
  change();
  await window.davudovEnv.detect(); // the first visit may come before the page knows where to ask
  const reply = await connectorsHealth();
  // This has to come before `change`, because the redraw reads `probing` to decide between the
  // loading text, the fault and the table.
  Object.assign(probing, { now: false, fault: reply.ok ? '' : replyFault(reply, '探测失败') });
  // `connLoaded` is set after a failure too, so that opening the tab again does not repeat the
  // probe by itself. Spreading `false` adds nothing, which leaves the earlier `conn` in place when
  // the reply failed.
  change({ connLoaded: true, ...(reply.ok && { conn: reply.data }) });
}

function summary(): string {
  if (probing.now) return '探测中…';
  if (probing.fault) return '未连接数据资产服务';
  if (!state.conn) return '每个连接器真打一次上游，不把“已配置”当“健康”';
  const { count, configured, healthy, connectors, asOf } = state.conn;
  // When the reply brings no total, the configured rows are counted instead. With 5 connectors of
  // which 4 are configured and 3 healthy, the line reads 5 个连接器 · 正常 3/4.
  const all = configured ?? connectors.filter((row) => row.configured).length;
  return `${count} 个连接器 · 正常 ${healthy ?? 0}/${all} · 探测于 ${clockSeconds(asOf || Date.now())}`;
}

function renderConnectors(): unknown {
  // The fault goes first because `state.conn` may still hold an older result, which would
  // otherwise look like the outcome of the failed probe.
  if (probing.fault) return unreachable();
  if (!state.conn) return nothing;
  const { connectors } = state.conn;
  if (!connectors.length) {
    return pageState({
      state: 'empty',
      text: '数据服务里没有连接器',
      more: '检查数据服务端 data.env 的 CONNECTORS_CONFIG（或 /etc/davudov-data/connectors.json）里有没有 duv-pump。',
    });
  }
  return html`
    <div class="scroll">
      <table>
        <thead>
          <tr><th>连接器</th><th>状态</th><th>上游</th><th>探测</th><th class="number">目录规模</th><th>登记心跳</th><th><span class="unseen">操作</span></th></tr>
        </thead>
        <tbody>${connectors.map(connectorRow)}</tbody>
      </table>
    </div>
    <p class="hint">状态来自连接器 health() 的真实上游探测；“未上报”表示没有进程调 /connectors/register 上报心跳，节点只是已配置，不代表已连通。</p>`;
}

function unreachable(): TemplateResult {
  // The reason for the failure is shown only if a data service is configured; otherwise the text
  // explains how to set one up.
  const text = state.envConfigured
    ? `数据服务已配置，但这次探测失败：${probing.fault}`
    : '当前是本地回退模式（没有配置数据资产服务）。到「设置 → 工程与服务」填数据服务地址与 DataAPIKEY，这里会显示真实探测结果。';
  const more = html`${text}<br><span class="muted">接口：GET /data/v1/connectors/health</span>`;
  return pageState({ state: 'failed', text: '连接器健康暂时取不到', more });
}

function connectorRow(row: ConnectorProbe): TemplateResult {
  const { id, name, version, upstream, registry } = row;
  const isAsked = probing.alone.has(id);
  // Without a registry entry this stays null or undefined, and the row falls back to 未上报. Only a
  // null age is left out, so an age of 0 still reads as 0s 前.
  const heartbeat = registry && `${registry.status}${registry.ageSec === null ? '' : ` · ${registry.ageSec}s 前`}`;
  return html`
    <tr>
      <td><b>${name || id}</b><br><span class="muted">${id}@${orDash(version)}</span></td>
      <td>${connStatus(row)}</td>
      <td><code>${orDash(upstream)}</code></td>
      <td>${probeOf(row)}</td>
      <td class="number">${sizeOf(row)}</td>
      <td>${heartbeat ?? html`<span class="muted">未上报</span>`}</td>
      <td><button type="button" class="small" ?disabled=${isAsked} @click=${() => probeOne(id)}>${isAsked ? '探测中…' : '探测'}</button></td>
    </tr>`;
}

/**
 * Not being configured is a warning and not a failure. A configured connector without a probe
 * result counts as 异常, just like one whose probe failed.
 */
function connStatus({ configured, probe }: ConnectorProbe): TemplateResult {
  if (!configured) return statusTag('warn', '未配置');
  return probe?.ok ? statusTag('ok', '正常') : statusTag('bad', '异常');
}

function probeOf({ configured, probe }: ConnectorProbe): unknown {
  if (!configured) return '—';
  if (!probe?.ok) {
    return html`<span class="fault">${probe?.code ? `${probe.code} · ` : ''}${probe?.error || '探测失败'}</span>`;
  }
  // The collector's figures are optional extras in the raw reply, and their line appears only when
  // both `stats` and `collector` are there.
  const { stats, collector } = asRecord(probe.raw);
  const rounds =
    stats && collector ? html`<br><span class="muted">${collectorText(asRecord(collector))}</span>` : nothing;
  return html`HTTP ${probe.status ?? 200} · ${orDash(probe.elapsedMs)} ms${rounds}`;
}

function collectorText({ cycles, lastCycleMs, lastError }: Record<string, unknown>): string {
  // `lastCycleMs` is a time in milliseconds: a cycle 12,400 ms ago gives 12 s. The lower bound of
  // 0 covers an upstream clock that runs ahead of this one. Without a last cycle the result is not
  // used.
  const seconds = Math.max(0, Math.round((Date.now() - Number(lastCycleMs)) / 1000));
  return `采集 ${cycles} 轮${lastCycleMs ? ` · ${seconds}s 前` : ''}${lastError ? ` · 错误 ${lastError}` : ''}`;
}

function sizeOf({ configured, catalog, probe }: ConnectorProbe): unknown {
  if (!configured || !catalog) return '—';
  // The catalog is either its figures or an error, so the error must be ruled out before the
  // figures are read.
  if ('error' in catalog) return html`<span class="fault">${catalog.error}</span>`;
  const stats = asRecord(probe?.raw).stats;
  const { devices, points } = asRecord(stats);
  return html`${figure(catalog.devices)} 台 / 在线 ${figure(catalog.online)}
    ${stats ? html`<br><span class="muted">上游自报 ${figure(devices)} 台 · 点位 ${figure(points)}</span>` : nothing}`;
}

/** The summary keeps the figures and the time of the last full probe. */
async function probeOne(id: string): Promise<void> {
  // A set and not a flag, so that several connectors can be probed at once and each button shows
  // only its own progress.
  probing.alone.add(id);
  change();
  const reply = await connectorHealth(id);
  probing.alone.delete(id);
  change();
  // A failed request leaves the row with its earlier result; the toast alone tells of it.
  if (!reply.ok) return toast(`探测失败：${failureText(reply, '没有结果', '没有应答')}`, 'bad');
  const row = state.conn?.connectors.find((connector) => connector.id === id);
  // The row is changed in place, so fields that the reply does not carry keep their values.
  if (row) Object.assign(row, reply.data);
  const { ok } = reply.data.probe ?? {};
  toast(`${id}：${ok ? '上游可达' : '上游异常'}`, ok ? 'ok' : 'bad');
}
