/*
 * Shows audit records in a table, with counts by outcome, for the filters entered on the page.
 * Importing it starts everything: it mounts the table, ties the fields and controls to load, and
 * reads once. Each load puts its answer into `state` and then calls redraw. A failure changes only
 * the badge and the fault text, so the last records stay in view.
 */
import '../client/page.ts';
import { html } from 'lit';
import type { AuditEntry, AuditOutcome, AuditQuery } from '#contracts/audit';
import { clockSeconds, latest, mount, orDash, statusTag, type Tone, whileBusy } from '#kit';
import { askAtField, dataMode } from '../cards/plane.ts';
import { $, badge } from '../client/index.ts';
import { auditEntries } from '../data/station/audit.ts';

const PERIOD_MS = 2000;
const TONES: Record<AuditOutcome, Tone> = { success: 'ok', denied: 'bad', approval_required: 'warn', error: 'info' };
const COLUMNS = ['时间', '操作者', '应用', '能力', '设备', '结果', '原因', 'Grant', '耗时', 'traceId'];
const FILTERS = ['appId', 'capabilityId', 'deviceCode', 'outcome', 'limit'] as const;

/**
 * `records` is undefined until an answer has come, so the row for no records appears only after a
 * read that found none. The timer looks at `loading` to skip a turn.
 */
const state = { records: undefined as AuditEntry[] | undefined, loading: false };
const newest = latest();
let timer = 0;

askAtField();
const redraw = mount($('records'), draw);
// `base` is no filter, but a change to it reads the records again as well.
for (const id of [...FILTERS, 'base']) $(id).addEventListener('change', load);
$('reload').addEventListener('click', whileBusy(load));
$('auto').addEventListener('change', refreshByItself);
refreshByItself();
void load();

function refreshByItself(): void {
  // Cleared in either case: ticking the box never leaves two timers running, and unticking it just
  // starts none.
  clearInterval(timer);
  // A service that needs longer than the period would never get to answer.
  if ($<HTMLInputElement>('auto').checked) timer = window.setInterval(() => state.loading || load(), PERIOD_MS);
}

async function load(): Promise<void> {
  const signal = newest();
  state.loading = true;
  const answer = await auditEntries((await dataMode()) === 'v1', filters());
  // A newer load has taken over. This must come before `loading` is cleared, since the flag now
  // speaks for the newer request, and the timer would otherwise start one more beside it.
  if (signal.aborted) return;
  state.loading = false;
  if (!answer.ok) return tell(`失败：${answer.message}`, 'bad');
  const { total = 0, byOutcome } = answer.stats;
  // An outcome that the service leaves out counts as 0, and so do all four when `byOutcome` is
  // missing.
  const { success = 0, denied = 0, approval_required = 0, error = 0 } = byOutcome ?? {};
  $('counts').textContent =
    `共 ${total} 条 · 成功 ${success} / 拒绝 ${denied} / 待审批 ${approval_required} / 异常 ${error}`;
  tell(`已连接 · ${clockSeconds()}`, 'ok');
  state.records = answer.records;
  redraw();
}

function filters(): AuditQuery {
  // The values come in the order of FILTERS, so the names on the left must keep that order.
  const [appId, capabilityId, deviceCode, outcome, limit] = FILTERS.map((id) => $<HTMLInputElement>(id).value.trim());
  // An empty limit asks for 30 records; the other fields are passed on as empty strings.
  return { appId, capabilityId, deviceCode, outcome, limit: Number(limit || 30) };
}

/** The frame around this page leaves out its head, so a failure is also said above the table. */
function tell(text: string, tone: 'ok' | 'bad'): void {
  badge(text, tone);
  $('fault').textContent = text;
  $('fault').hidden = tone === 'ok';
}

function draw() {
  return html`<table aria-label="审计记录">
    <thead><tr>${COLUMNS.map((title) => html`<th>${title}</th>`)}</tr></thead>
    <tbody>
      ${state.records?.map(row)}
      ${
        state.records?.length === 0
          ? html`<tr><td class="muted" colspan=${COLUMNS.length}>没有记录（先调几次能力）</td></tr>`
          : ''
      }
    </tbody>
  </table>`;
}

/**
 * An outcome without a tone is drawn plain. The duration is tested by its type, so that 0 reads
 * `0ms` and not a dash. Cells that may be cut carry the whole value as hover text, as does the
 * trace id, of which 8 characters are shown.
 */
function row(entry: AuditEntry) {
  const { ts, actor, appId, capabilityId, deviceCode, outcome, reason, matchedGrantId, elapsedMs, traceId } = entry;
  const at = new Date(ts);
  return html`<tr>
    <td title=${at.toLocaleString('zh-CN')}>${clockSeconds(at)}</td>
    <td>${orDash(actor)}</td>
    <td>${appId}</td>
    <td class="cut" title=${capabilityId}>${capabilityId}</td>
    <td class="cut" title=${deviceCode ?? ''}>${orDash(deviceCode)}</td>
    <td>${statusTag(TONES[outcome] ?? 'plain', outcome)}</td>
    <td class="long">${orDash(reason)}</td>
    <td class="cut grant" title=${matchedGrantId ?? ''}>${orDash(matchedGrantId)}</td>
    <td class="number">${typeof elapsedMs === 'number' ? `${elapsedMs}ms` : '—'}</td>
    <td class="code" title=${traceId}>${traceId?.slice(0, 8)}</td>
  </tr>`;
}
