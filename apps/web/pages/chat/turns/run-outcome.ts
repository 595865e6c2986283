import { html, nothing, render, type TemplateResult } from 'lit';
import type { JobAgent, TeamControl } from '#contracts/chat';
import { CONTINUE_TEXT, cleanContinuePaths, clipContinueFrom } from '#contracts/continue-context';
import { clockTime, tellShell } from '#kit';
import { notifyDone } from '../chat-notify.ts';
import { S } from '../chat-state.ts';
import { refreshUsage } from '../composer/chat-usage.ts';
import { attachChangeButton, attachChangeRow } from '../messages/diff/chat-diff.ts';
import {
  type ArtifactInput,
  elapsedText,
  fmtTok,
  friendlyError,
  ICON_REGEN,
  speaksForItself,
} from '../messages/index.ts';
import { mountPlanCard } from '../plan/chat-plan.ts';
import { isProgrammatic } from '../queue/queue.ts';
import type { Sending, SendPayload } from '../records.ts';
import { applyAgents, cancelRunning } from '../team/chat-team.ts';
import { attachTraceButton } from '../trace/chat-trace.ts';
import { type CachedArtifact, remember } from './chat-cache.ts';
import { keepUnsent } from './kept.ts';
import type { RunView } from './run-view.ts';
import { announce } from './session.ts';

/** How a turn ended, from its `done` event or from the summary of a job that had already ended. */
export interface RunInfo {
  /** The whole answer; the streamed one when absent. */
  answer?: string;
  /** `cancelled` when the user stopped the turn. */
  error?: string | null;
  seq?: number;
  elapsedMs?: number;
  /** The answer is a plan, or the turn was to make one. */
  plan?: boolean;
  artifacts?: ArtifactInput[];
  /** Id of the stored answer; empty when it was not stored. */
  turnId?: string;
  /** Files that the turn changed. */
  changeCount?: number;
  /** Its sub-agents, and whether one of them can be cancelled alone. */
  agents?: JobAgent[];
  team?: TeamControl;
}

/** The error of a turn that went down with the gateway or the agent runtime. */
export const CUT_OFF = '上一次运行被中断';

/** What the buttons under an ended turn ask for. The entry hears them on the message list. */
export type TurnAction =
  /** To send, with the bubble that makes room for the new answer. */
  | { sending: Sending; instead?: HTMLElement }
  /** To follow again. */
  | { view: RunView };

export const TURN_ACTION = 'turn-action';

/** Ends a view with its turn's outcome. Whoever sees the end first does it: false when the view had already ended. */
export function finish(view: RunView, ok: boolean, info: RunInfo): boolean {
  if (!view.end()) return false;
  view.addStep({ kind: 'done', t: view.elapsed(), seq: info.seq });
  showOutcome(view, ok, info);
  view.completeAnswer();
  notifyDone({
    title: S.lastUserText || '本轮任务',
    ok,
    stopped: info.error === 'cancelled',
    sessionId: S.sessionId,
    elapsedMs: info.elapsedMs || view.elapsed(),
  });
  void showTurnUsage(view, ok);
  return true;
}

/** Follows the turn's end in the usage line, and adds to the turn's own last line what the gateway has counted. */
async function showTurnUsage(view: RunView, ok: boolean): Promise<void> {
  const time = clockTime();
  const total = (await refreshUsage(S.sessionId))?.usage.total;
  if (!ok || !total || view.mode === 'attach') return;
  view.meta.textContent = `执行了 ${view.steps().length} 步 · 用量 ${fmtTok(total)} tok · ${time}`;
}

/** Ends a view because its turn could not be followed any more. */
export function fail(view: RunView, reason: string, detail = ''): void {
  if (!view.end()) return;
  showBrokenOff(view, reason);
  view.completeAnswer();
  console.warn(`[davudov] 接回后台任务失败：${reason}${detail ? ` — ${detail}` : ''}`);
}

/** Draws the end of a turn: its answer, how it went, and what the user can do now. */
function showOutcome(view: RunView, ok: boolean, info: RunInfo): void {
  if (info.artifacts?.length) {
    view.setArtifacts(info.artifacts);
    announce('artifacts-updated', { count: info.artifacts.length });
  }
  const answer = info.answer || view.answer;
  if (answer || ok) view.showAnswer(answer || '（后台任务已结束，没有输出）');
  if (info.agents?.length) applyAgents(view.bubble, info.agents, { final: true, control: info.team });
  view.setMark(ok ? 'done' : 'failed');
  if (ok) {
    showSuccess(view, info, Boolean(info.plan && answer));
    remember('bot', answer, '', view.artifacts as CachedArtifact[]);
  } else if (info.error === 'cancelled') showStopped(view, info);
  else showFailure(view, info);
  attachTraceButton(view.bubble, info.turnId);
  attachChangeButton(view.bubble, info.turnId);
  attachChangeRow(view.bubble, { turnId: info.turnId, count: info.changeCount });
}

function showSuccess(view: RunView, info: RunInfo, isPlan: boolean): void {
  const away = view.mode === 'attach';
  const steps = view.steps().length;
  const time = clockTime();
  view.setTime(`用时 ${elapsedText(info.elapsedMs || view.elapsed())}`);
  if (isPlan) {
    view.setStatus(away ? '计划已出（后台任务，未执行）' : '计划已出 · 等你确认');
    view.meta.textContent = `计划 · ${time}`;
    mountPlanCard(view.bubble, view.answer);
  } else {
    view.setStatus(away ? '已完成（后台任务）' : '已完成');
    view.meta.textContent = steps ? `执行了 ${steps} 步 · ${time}` : time;
  }
  for (const older of document.querySelectorAll('.msg-regenerate')) older.remove(); // only the newest can be made anew
  const turn = view.sending?.turn;
  if (isPlan || !turn) return;
  addButtons(
    view.bubble,
    html`<button type="button" class="msg-regenerate" data-tip="重新生成" aria-label="重新生成"
      @click=${() => askAgain(view.bubble, turn)}>${ICON_REGEN}</button>`,
  );
}

function showStopped(view: RunView, info: RunInfo): void {
  view.runLine.classList.add('stopped');
  cancelRunning(view.bubble);
  view.setStatus('已停止');
  view.setTime(`用时 ${Math.round((info.elapsedMs || view.elapsed()) / 1000)} 秒`);
  view.meta.textContent = '已停止（服务端子进程已结束）';
  if (!info.plan && !view.sending?.turn?.plan) addButtons(view.bubble, continueButton(view, 'continue'));
}

function showFailure(view: RunView, info: RunInfo): void {
  const error = info.error ?? '';
  view.setStatus('执行失败');
  view.setTime('');
  view.meta.textContent = `✗ ${friendlyError(error, speaksForItself(error) ? '' : view.failureDetail)}`;
  remember('bot', `✗ ${friendlyError(error)}`);
  const turn = view.sending?.turn;
  const keyless = /missing_api_key|no_api_key/i.test(error);
  if (keyless && turn && !isProgrammatic(turn)) keepUnsent(turn.text);
  addButtons(
    view.bubble,
    html`${retryButton(view.bubble, turn, '重试')}
      ${info.plan ? nothing : continueButton(view, 'resume')}
      ${keyless ? setupButton() : nothing}`,
  );
}

/** The connection to the turn is gone for good; the turn itself may still run. */
function showBrokenOff(view: RunView, reason: string): void {
  const { bubble, jobId, sending } = view;
  view.setMark('failed');
  view.setStatus('接回失败');
  view.setTime('');
  view.meta.textContent = `✗ ${reason}`;
  // A turn that never reached the gateway has nothing to go back to.
  const again = () => ask(bubble, jobId || !sending ? { view } : { sending, instead: bubble });
  addButtons(bubble, html`<button type="button" class="msg-resume" @click=${again}>再试一次</button>`);
}

/** What can be done about a failed turn that only the history, or the browser, still knows. */
export function offerRetry(bubble: HTMLElement, turn: SendPayload | undefined, failure: string): void {
  const setup = /API Key|密钥/.test(failure) ? setupButton() : nothing;
  addButtons(bubble, html`${retryButton(bubble, turn, '重试这一条')} ${setup}`);
}

function retryButton(
  bubble: HTMLElement,
  turn: SendPayload | undefined,
  text: string,
): TemplateResult | typeof nothing {
  if (!turn) return nothing;
  return html`<button type="button" class="msg-retry" @click=${() => askAgain(bubble, turn)}>${text}</button>`;
}

function askAgain(bubble: HTMLElement, turn: SendPayload): void {
  ask(bubble, { sending: { do: 'send', turn }, instead: bubble });
}

/** Leads to the frame page's model and key settings, or to their own page where no frame is around this one. */
function setupButton(): TemplateResult {
  const go = () => {
    if (window.parent === window) location.assign('model.html');
    else tellShell({ type: 'davudov:goto', view: 'model' });
  };
  return html`<button type="button" class="msg-gosetup" @click=${go}>去填模型密钥</button>`;
}

const CONTINUE = {
  continue: {
    name: 'msg-continue',
    text: CONTINUE_TEXT.stop,
    ready: '带上这一轮已产出的内容接着跑（不是断点恢复，不会重跑已完成的步骤）',
    empty: '这一轮没有已产出的正文、也没有写入文件，没有可接着来的内容；请直接重新描述任务。',
  },
  resume: {
    name: 'msg-resume-cont',
    text: CONTINUE_TEXT.retry,
    ready: '带上这一轮已完成的步骤/已写文件，从失败处接着跑（不是断点恢复）',
    empty: '这一轮没有已写入的文件，无法从失败处接着来；请点「重试」把同一件事重发一次。',
  },
};

/** Goes on from what the turn had produced. Without any of that the button says why it cannot. */
function continueButton(view: RunView, kind: 'continue' | 'resume'): TemplateResult {
  const { name, text, ready, empty } = CONTINUE[kind];
  const continueFrom = clipContinueFrom(view.answer);
  const written = view.artifacts.filter((artifact) => artifact.source === 'write');
  const continuePaths = cleanContinuePaths(written.map((artifact) => artifact.relPath));
  const possible = continueFrom.trim() !== '' || continuePaths.length > 0;
  const sending: Sending = { do: kind, turn: view.sending?.turn, continueFrom, continuePaths };
  const instead = kind === 'resume' ? view.bubble : undefined;
  return html`<button type="button" class=${name} ?disabled=${!possible} title=${possible ? ready : empty}
    @click=${() => ask(view.bubble, { sending, instead })}>${text}</button>`;
}

function addButtons(bubble: HTMLElement, buttons: TemplateResult): void {
  const row = bubble.querySelector('.msg-actions');
  if (!row) return;
  const group = document.createElement('span');
  group.className = 'turn-actions';
  row.append(group);
  render(buttons, group);
}

function ask(bubble: HTMLElement, action: TurnAction): void {
  if (S.busy) return;
  bubble.dispatchEvent(new CustomEvent(TURN_ACTION, { bubbles: true, detail: action }));
}
