/*
 * Shows the recorded steps of a session's answers in a layer, one round at a time, and lets the
 * user copy the shown round as JSON or save it as Markdown. Opening puts the layer up at once,
 * then reads the session's history, turns it into rounds and picks the one to begin with. What is
 * drawn comes from one module-level `state`; once a view is open it changes through `draw`, which
 * also redraws the layer. There is one view at a time, so opening another closes the one before.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { type Layer, latest, layer } from '#kit';
import { sessionHistory } from '../../data/chat/sessions.ts';
import { S } from '../chat-state.ts';
import { moveChoice } from '../controls/choice-keys.ts';
import { copy, stepsHtml, type TimelineStep, traceJson } from '../messages/index.ts';
import { downloadMarkdown, traceFileName, traceMarkdown } from './trace-document.ts';
import {
  emptyReasonOf,
  noTraceText,
  roundLabelOf,
  roundsOf,
  roundTimeText,
  stepsOfTrace,
  type TraceRound,
} from './trace-rounds.ts';

export interface TraceToShow {
  /**
   * Left out, it means the current session; blank text opens the view without reading any history.
   */
  sessionId?: string;
  /** The round to begin with. */
  turnId?: string;
  title?: string;
}

const COPIED_MS = 1500;

/**
 * Spread anew at each opening, so the round index or the copied mark of an earlier view can't
 * carry over. The spread is shallow: `rounds` has to be replaced, never pushed to.
 */
const CLOSED = {
  sessionId: '',
  title: '',
  /** What stands under the title before there is a round. */
  sub: '',
  loading: false,
  rounds: [] as TraceRound[],
  index: 0,
  copied: false,
};

let state = { ...CLOSED };
let view: Layer | undefined;
const newest = latest();

/** Shows what was done in a session, round by round. */
export async function showTrace({ sessionId = S.sessionId, turnId = '', title = '' }: TraceToShow): Promise<void> {
  // Must come before the new state and signal are made: closing the old layer runs its `onClose`,
  // which is `newest`, and that aborts a history read still under way.
  closeView();
  const id = sessionId.trim();
  state = { ...CLOSED, sessionId: id, title, loading: id !== '', sub: id ? '正在读取…' : '' };
  view = layer({ label: '执行轨迹', class: 'work-view', focus: '.work-main', content: viewHtml, onClose: newest });
  if (!id) return;
  const signal = newest();
  const reply = await sessionHistory(id);
  if (signal.aborted) return; // closed, or opened for another session
  const rounds = reply.ok ? roundsOf(reply.data.messages ?? []) : [];
  draw({
    rounds,
    index: firstShown(rounds, turnId),
    title: (reply.ok && reply.data.title) || title,
    loading: false,
    sub: reply.ok ? '' : '会话读取失败（服务端不可达或会话已删除）',
  });
}

export function closeView(): void {
  view?.close();
}

/** The round that was asked for, else the last in which something was done. */
function firstShown(rounds: TraceRound[], turnId: string): number {
  // Rounds without a turn id hold '', so searching for an empty `turnId` would wrongly match one
  // of them.
  const asked = turnId ? rounds.findIndex((round) => round.turnId === turnId) : -1;
  const last = rounds.findLastIndex(({ trace }) => trace.length > 0);
  // Rounds with 0, 3 and 0 steps give index 1; if none has steps, -1 becomes 0. With no rounds at
  // all it is 0 too, and `viewHtml` then finds no round there.
  return Math.max(0, asked >= 0 ? asked : last);
}

function draw(changes: Partial<typeof state>): void {
  Object.assign(state, changes);
  view?.update();
}

function viewHtml(): TemplateResult {
  const { title, rounds, index } = state;
  const round = rounds[index];
  const steps = round ? stepsOfTrace(round.trace) : [];
  // The copied mark belongs to the round that was on screen, so choosing another one clears it.
  const pick = (next: number) => draw({ index: next, copied: false });
  return html`<header class="work-head">
      <div class="grow">
        <h2 class="cut">${title ? `执行轨迹 · ${title}` : '执行轨迹'}</h2>
        <div class="muted small" aria-live="polite">${round ? aboutRound(round, steps) : state.sub}</div>
      </div>
      <button type="button" class="small" title="复制这一轮的轨迹 JSON（已脱敏）" ?disabled=${!round}
        @click=${() => copyRound(steps)}>${state.copied ? '已复制' : '复制'}</button>
      <button type="button" class="small" title="导出为 Markdown（trace-会话-时间.md，已脱敏）" ?disabled=${!round}
        @click=${() => exportRound(steps)}>导出 .md</button>
      <button type="button" class="small" aria-label="关闭（Esc）" @click=${closeView}>关闭</button>
    </header>
    <div class="work-list" role="tablist" aria-label="按轮次切换" aria-orientation="vertical"
      @keydown=${(event: KeyboardEvent) => moveChoice(event, index, pick)}>
      ${rounds.map(
        (
          one,
          at,
        ) => html`<button type="button" role="tab" aria-selected=${at === index} tabindex=${at === index ? 0 : -1}
          @click=${() => pick(at)}>${roundLabelOf(one)}</button>`,
      )}
    </div>
    <div class="work-main" tabindex="0">${round ? roundHtml(round, steps) : emptyHtml()}</div>
    <footer class="hint">
      参数与结果已脱敏（密钥/令牌 → ***，用户目录 → ~）。轨迹来自这一轮落库的步骤；更早的会话与计划轮没有轨迹。
    </footer>`;
}

function emptyHtml(): TemplateResult | typeof nothing {
  return state.loading ? nothing : html`<p class="empty">${noTraceText()}</p>`;
}

function aboutRound({ at }: TraceRound, steps: TimelineStep[]): string {
  if (steps.length === 0) return '暂无步骤';
  const failed = steps.filter(({ status }) => status === 'error').length;
  // A failure count of 0 and an unknown time drop out here: five steps, one failed, no time gives
  // `5 步 · 1 步失败`.
  return [`${steps.length} 步`, failed && `${failed} 步失败`, roundTimeText(at)].filter(Boolean).join(' · ');
}

function roundHtml(round: TraceRound, steps: TimelineStep[]): TemplateResult {
  const about = [`第 ${round.round} 轮`, roundTimeText(round.at), steps.length ? `${steps.length} 步` : ''];
  return html`<p class="muted">${about.filter(Boolean).join(' · ')}</p>
    ${
      steps.length
        ? html`<div class="trace-steps">${stepsHtml(steps)}</div>`
        : html`<p><b>这一轮没有可查看的执行轨迹</b></p><p class="hint">${emptyReasonOf(round)}</p>`
    }`;
}

async function copyRound(steps: TimelineStep[]): Promise<void> {
  if (!(await copy(traceJson(steps)))) return;
  draw({ copied: true });
  setTimeout(() => draw({ copied: false }), COPIED_MS);
}

function exportRound(steps: TimelineStep[]): void {
  const { sessionId, title } = state;
  // Taken once, so that the time in the document and the one in its file name agree.
  const at = Date.now();
  const text = traceMarkdown(traceJson(steps), { title: title || S.lastUserText, sessionId, at });
  downloadMarkdown(traceFileName(sessionId, at), text);
}
