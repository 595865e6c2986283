/*
 * Shows token usage for a chosen number of days and keeps it fresh. `load` fetches a summary into
 * the shared `state`, and `draw` builds the whole view from that state at each redraw. Changing
 * the period, the reload button and a timer all lead to `load`, so several loads may overlap and
 * only the newest may write its result.
 */
import '../client/page.ts';
import { html, nothing } from 'lit';
import type { UsageSummary } from '#contracts/diagnostics';
import { failureText, latest, mount, shortNumber, statTiles, whileBusy } from '#kit';
import { $, badge } from '../client/index.ts';
import { usageSummary } from '../data/client/diagnostics.ts';

const PERIOD_MS = 30_000;

const state = { usage: undefined as UsageSummary | undefined, days: 30, loading: false, fault: '' };
const redraw = mount($('figures'), draw);
const newest = latest();

$('days').addEventListener('change', load);
$('reload').addEventListener('click', whileBusy(load));
// The timer skips its turn while a load is under way; a change of period doesn't wait.
setInterval(() => state.loading || load(), PERIOD_MS);
void load();

async function load(): Promise<void> {
  // An empty, zero or non-numeric choice falls back to 30.
  const days = Number($<HTMLSelectElement>('days').value) || 30;
  const signal = newest();
  state.loading = true;
  redraw();
  const reply = await usageSummary(days);
  // An overtaken load leaves `loading` set, since the newer one is still waiting for its answer.
  if (signal.aborted) return;
  state.loading = false;
  const ok = reply.ok && Boolean(reply.data);
  // `days` changes only together with its totals, or the daily average would divide old tokens by
  // the new period. After a failure the previous figures stay, under the notice.
  if (ok) Object.assign(state, { usage: reply.data, days });
  state.fault = ok ? '' : failureText(reply, '读取失败', '本机服务未响应');
  badge(ok ? `近 ${days} 天` : '加载失败', ok ? '' : 'bad');
  redraw();
}

function draw() {
  const { usage, days, loading, fault } = state;
  const { requests, tokens, cost } = usage?.totals ?? {};
  // Keeps a missing figure distinct from a real zero, which is formatted.
  const short = (value: number | undefined) => (value === undefined ? undefined : shortNumber(value));
  return html`
    ${fault ? html`<p class="notice bad" role="alert">${fault}。每 30 秒会自动再试一次。</p>` : nothing}
    ${statTiles([
      { label: 'API 请求次数', value: short(requests) },
      { label: 'Tokens', value: short(tokens) },
      { label: '估算费用（元）', value: cost?.toFixed(2) },
      { label: '日均 Tokens', value: short(tokens && Math.round(tokens / days)) },
    ])}
    <section class="card">
      <h2>每日 Tokens <span class="hint">悬停看具体数值</span></h2>
      ${chart(usage?.byDay ?? [])}
      ${loading ? html`<div class="loading"></div>` : nothing}
    </section>
    <section class="card">
      <h2>按模型</h2>
      <div class="wide">${modelTable(usage?.byModel)}</div>
    </section>
  `;
}

function chart(days: UsageSummary['byDay']) {
  // The floor of 1 avoids dividing by zero when there are no days or no tokens.
  const most = Math.max(1, ...days.map(({ tokens }) => tokens));
  return html`
    <div class="bars">
      ${days.map(({ date, tokens, requests }) => {
        const height = Math.max(1, Math.round((tokens / most) * 100));
        return html`<span data-tip="${date} · ${shortNumber(tokens)} tok · ${requests} 次"><i class=${tokens ? '' : 'none'} style="height:${height}%"></i></span>`;
      })}
    </div>
    <div class="axis"><span>${days[0]?.date}</span><span>${days.at(-1)?.date}</span></div>
  `;
}

function modelTable(models?: UsageSummary['byModel']) {
  // Sorting works in place, so a copy protects the order held in `state`.
  const rows = [...(models ?? [])].sort((a, b) => b.tokens - a.tokens);
  return html`
    <table>
      <thead>
        <tr><th>模型</th><th>请求</th><th>输入 tokens</th><th>输出 tokens</th><th>合计</th><th>估算费用</th></tr>
      </thead>
      <tbody>
        ${rows.map(
          ({ model, requests, input, output, tokens, cost }) => html`<tr>
            <td>${model}</td>
            <td>${shortNumber(requests)}</td>
            <td>${shortNumber(input)}</td>
            <td>${shortNumber(output)}</td>
            <td><b>${shortNumber(tokens)}</b></td>
            <td>¥${cost.toFixed(2)}</td>
          </tr>`,
        )}
        ${models?.length === 0 ? html`<tr><td colspan="6" class="muted">还没有数据</td></tr>` : nothing}
      </tbody>
    </table>
  `;
}
