/*
 * Reads a session's history and the model settings, turns them into figures with `buildState`, and
 * draws these into the usage bar and its popup. `refreshUsage` fetches the session and hands it to
 * `showUsage`, which fetches the settings and ends in `applyUsage`, the step that writes to the
 * page. Both fetching steps check one abort signal from the shared `newest`, so that a read whose
 * signal was aborted meanwhile draws nothing. `initUsageBar` wires up the popup, the button for a
 * new chat, and a fresh read when the user returns.
 */
import { html, nothing, render, type TemplateResult } from 'lit';
import type { SessionReplay } from '#contracts/sessions';
import { latest, tellShell } from '#kit';
import { sessionHistory } from '../../data/chat/sessions.ts';
import { modelSettings } from '../../data/client/models.ts';
import { S } from '../chat-state.ts';
import { popup } from '../controls/popup.ts';
import { $ } from '../messages/index.ts';
import { buildState, fmtTok, type UsageLevel, type UsageState } from './usage-numbers.ts';

export * from './usage-numbers.ts';

// The line under the composer: how much of the model's context the session has used.

export const BUDGET_TIP = '估算预算，可在 config/model.json 配 contextBudget；不是模型真实上限';
const ESTIMATE_NOTE =
  '服务端还没有回报逐条 token：这里是按对话正文估算（中文≈1 字 1 token，英文≈4 字符 1 token），只看量级。';

const NOTES: Record<UsageLevel, { short: string; long: string }> = {
  ok: { short: '', long: '' },
  warn: { short: '上下文偏长', long: '上下文偏长，回答会变慢、变贵' },
  danger: { short: '上下文快满', long: '上下文快满了：新开会话更稳（回答会变慢、变贵）' },
};

const newest = latest();

/** Reads the session again and draws the line. Gives what the gateway holds of the session. */
export async function refreshUsage(sessionId: string): Promise<SessionReplay | undefined> {
  const signal = newest();
  // Without a session id nothing is fetched, and `showUsage` gets undefined, which hides the bar;
  // a failed read ends the same way.
  const reply = sessionId ? await sessionHistory(sessionId, signal) : undefined;
  // The same signal goes on to `showUsage`; its default would take another one from `newest`.
  if (!signal.aborted) await showUsage(reply?.ok ? reply.data : undefined, signal);
  return reply?.data;
}

/** Draws the line for a session that has just been read. */
export async function showUsage(session: SessionReplay | undefined, signal = newest()): Promise<void> {
  const settings = session && (await modelSettings()).data;
  // Checked again because the settings were awaited in between.
  if (!signal.aborted) applyUsage(session ? buildState(session, settings) : null);
}

export function applyUsage(state: UsageState | null): void {
  const [bar, main, note, fresh, details] = ['usageBar', 'usageMain', 'usageNote', 'usageNew', 'usagePopBody'].map($);
  if (!bar || !main || !note || !fresh || !details) return;
  bar.hidden = !state;
  if (!state) return;
  const { pct, level, estimated } = state;
  bar.dataset.level = level;
  $('usageNum')!.textContent = numOf(state);
  $('usagePct')!.textContent = `${pct}%`;
  note.textContent = NOTES[level].short;
  note.title = NOTES[level].long;
  note.hidden = level === 'ok';
  // The button for a new chat comes only at the last level: 41.7k of 60k is 70 % and shows the
  // note alone, 53.7k is 90 % and shows both.
  fresh.hidden = level !== 'danger';
  main.title = `上下文 ≈ ${numOf(state)}${estimated ? '（估算）' : ''} · ${BUDGET_TIP}`;
  main.ariaLabel = `${main.title}。点开看输入/输出与还能聊几轮`;
  render(detailHtml(state), details);
}

function numOf({ usage, budget }: UsageState): string {
  return `${fmtTok(usage.total)} / ${fmtTok(budget)}`;
}

function detailHtml(state: UsageState): TemplateResult {
  const { usage, pct, turns, estimated } = state;
  // Zero is a real answer here (the budget is used up), so only undefined counts as unknown.
  const left = turns === undefined ? '暂时估算不出来（还没有可用的每轮用量）' : `还能聊约 ${turns} 轮`;
  return html`<dl>
      <dt>输入</dt><dd>${fmtTok(usage.input)}</dd>
      <dt>输出</dt><dd>${fmtTok(usage.output)}</dd>
      <dt>合计</dt><dd>${numOf(state)}（${pct}%）</dd>
      <dt>预计</dt><dd>${left}</dd>
    </dl>
    ${estimated ? html`<p class="hint">${ESTIMATE_NOTE}</p>` : nothing}
    <p class="hint">${BUDGET_TIP}；按最近一轮 tokens 估算。</p>`;
}

/** The frame page opens a new, empty chat; without a frame this page does. */
export function defaultNewSession(): void {
  if (window.parent !== window) {
    tellShell({ type: 'davudov:new-session' });
    return;
  }
  // The other parameters of the address stay as they are.
  const address = new URL(location.href);
  address.searchParams.delete('session');
  address.searchParams.set('new', '1');
  location.assign(address);
}

export function initUsageBar(): void {
  const [bar, main, details] = [$('usageBar'), $('usageMain'), $('usagePop')];
  if (!bar || !main || !details) return;
  popup(bar, main, details);
  $('usageNew')?.addEventListener('click', defaultNewSession);
  // Another window may have gone on with the session.
  const again = () => document.visibilityState === 'visible' && S.sessionId && !S.busy && refreshUsage(S.sessionId);
  window.addEventListener('focus', again);
  document.addEventListener('visibilitychange', again);
}
