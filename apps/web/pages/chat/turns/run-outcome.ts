import type { JobAgent, TeamControl } from '#contracts/chat';
import { clockTime } from '#kit';
import { notifyDone } from '../chat-notify.ts';
import { announce, S } from '../chat-state.ts';
import { refreshUsage } from '../composer/chat-usage.ts';
import { type CachedArtifact, remember } from '../history/chat-cache.ts';
import { attachChangeButton, attachChangeRow } from '../messages/diff/chat-diff.ts';
import {
  type ArtifactInput,
  elapsedText,
  fmtTok,
  friendlyError,
  offerContinue,
  offerRegenerate,
  offerReturn,
  offerWaysOn,
  speaksForItself,
} from '../messages/index.ts';
import { mountPlanCard } from '../plan/chat-plan.ts';
import { isProgrammatic } from '../queue/queue.ts';
import { applyAgents, cancelRunning } from '../team/chat-team.ts';
import { attachTraceButton } from '../trace/chat-trace.ts';
import { keepUnsent } from './kept.ts';
import type { RunView } from './run-view.ts';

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
  offerRegenerate(view.bubble, turn);
}

function showStopped(view: RunView, info: RunInfo): void {
  view.runLine.classList.add('stopped');
  cancelRunning(view.bubble);
  view.setStatus('已停止');
  view.setTime(`用时 ${Math.round((info.elapsedMs || view.elapsed()) / 1000)} 秒`);
  view.meta.textContent = '已停止（服务端子进程已结束）';
  if (!info.plan && !view.sending?.turn?.plan) offerContinue(view);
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
  offerWaysOn(view, Boolean(info.plan), keyless);
}

/** The connection to the turn is gone for good; the turn itself may still run. */
function showBrokenOff(view: RunView, reason: string): void {
  view.setMark('failed');
  view.setStatus('接回失败');
  view.setTime('');
  view.meta.textContent = `✗ ${reason}`;
  offerReturn(view);
}
