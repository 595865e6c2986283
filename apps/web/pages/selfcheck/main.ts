/*
 * Runs the self-check when the page opens and when the button asks for it, then shows the verdict,
 * the counts and the items. run keeps the outcome in `state`, from which draw makes the page and
 * copyResult the text for the clipboard. A finished run leaves either a report or a fault, never
 * both.
 */
import '../client/page.ts';
import { html, nothing } from 'lit';
import type { SelfCheckItem, SelfCheckReport } from '#contracts/diagnostics';
import { clockSeconds, copyText, dayAndTime, failureText, mount, orDash, pageState, whileBusy } from '#kit';
import { $, badge } from '../client/index.ts';
import { selfCheck } from '../data/client/diagnostics.ts';

const LEVELS = { ok: '通过', warn: '提示', error: '阻断' };

const state = { report: undefined as Partial<SelfCheckReport> | undefined, checking: false, fault: '' };
const redraw = mount($('result'), draw);
const check = whileBusy(run);
$('rerun').addEventListener('click', check);
$('copy').addEventListener('click', copyResult);
// The first run goes through the same handler as later ones, so the listener must already be
// attached here.
$('rerun').click();

async function run(): Promise<void> {
  badge('检测中…');
  state.checking = true;
  redraw();
  const reply = await selfCheck();
  state.checking = false;
  // A good reply without data becomes an empty report, so it is still told apart from a failure
  // and can be copied.
  state.report = reply.ok ? (reply.data ?? {}) : undefined;
  state.fault = reply.ok ? '' : failureText(reply, '检测失败', '本机服务未响应');
  badge(reply.ok ? clockSeconds() : '检测失败', reply.ok ? '' : 'bad');
  redraw();
}

async function copyResult(): Promise<void> {
  // Before the first answer and after a failure there is nothing to copy.
  if (!state.report) return;
  const copied = await copyText(resultText(state.report));
  badge(copied ? '已复制结果' : '复制失败', copied ? 'ok' : 'bad');
}

function resultText({ at, verdict, items = [] }: Partial<SelfCheckReport>): string {
  const lines = items.map(({ ok, level, name, detail, hint }) => {
    // `ok` outranks the level: a passed item gets ✓ even at level warn, and only a failed one is
    // split into ! and ✗.
    const mark = ok ? '✓' : level === 'warn' ? '!' : '✗';
    return `${mark} ${name}：${detail}${hint ? `（${hint}）` : ''}`;
  });
  return [`Tarnello 自检 ${dayAndTime(at)} · ${orDash(verdict)}`, ...lines].join('\n');
}

function draw() {
  const { report, checking, fault } = state;
  // While a new check runs the old fault is held back, so that the loading sign below can show.
  if (fault && !checking) {
    return pageState({ state: 'failed', text: fault, more: '确认客户端已启动，再点「重新检测」。' });
  }
  // The counts fall back to 0 one by one, as the report or its summary may be absent.
  const { total = 0, ok = 0, warned = 0, failed = 0 } = report?.summary ?? {};
  return html`
    <section class="card verdict">
      <strong>${orDash(report?.verdict)}</strong>
      <p>${report ? `共 ${total} 项 · 通过 ${ok} · 提示 ${warned} · 阻断 ${failed}` : '装完、交付前跑一遍，确认这套东西是好的'}</p>
      ${checking ? html`<div class="loading"></div>` : nothing}
    </section>
    <table class="card" aria-label="检查项">
      <thead><tr><th><span class="unseen">状态</span></th><th>检查项</th><th>结果</th><th>建议</th></tr></thead>
      <tbody>${(report?.items ?? []).map(row)}</tbody>
    </table>
  `;
}

/** The mark has a shape for each level, so that nobody needs the colours. */
function row({ level, name, detail, hint }: SelfCheckItem) {
  // Only error needs another class name; ok and warn are used as they are.
  const tone = level === 'error' ? 'bad' : level;
  return html`<tr>
    <td><span class="level ${tone}" role="img" aria-label=${LEVELS[level]} title=${LEVELS[level]}><i class="mark"></i></span></td>
    <td>${name}</td>
    <td>${detail}</td>
    <td>${hint}</td>
  </tr>`;
}
