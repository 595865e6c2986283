import type { JobAgent, TeamControl } from '#contracts/chat';
import { clockTime } from '#kit';
import { notifyDone } from '../chat-notify.ts';
import { announce, S } from '../chat-state.ts';
import { refreshUsage } from '../composer/chat-usage.ts';
import { remember } from '../history/chat-cache.ts';
import { attachChangeRow } from '../messages/diff/chat-diff.ts';
import {
  type ArtifactInput,
  applyAgents,
  type Bubble,
  bubbles,
  cancelRunning,
  change,
  changeRun,
  elapsedText,
  fmtTok,
  followAgain,
  friendlyError,
  goOn,
  mergeArts,
  regenerate,
  retry,
  SETUP,
  showHeldWrites,
  speaksForItself,
} from '../messages/index.ts';
import { mountPlanCard } from '../plan/chat-plan.ts';
import { isProgrammatic } from '../queue/queue.ts';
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
  if (view.done) return false;
  view.addSteps({ kind: 'done', t: view.elapsed(), seq: info.seq });
  showOutcome(view, ok, info);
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
async function showTurnUsage({ bubble, mode }: RunView, ok: boolean): Promise<void> {
  const time = clockTime();
  const total = (await refreshUsage(S.sessionId))?.usage.total;
  if (!ok || !total || mode === 'attach') return;
  change(bubble, { meta: `执行了 ${bubble.run!.steps.length} 步 · 用量 ${fmtTok(total)} tok · ${time}` });
}

/** Ends a view because its turn could not be followed any more. The turn itself may still run. */
export function fail(view: RunView, reason: string, detail = ''): void {
  if (view.done) return;
  changeRun(view.bubble, { mark: 'failed', text: '接回失败', time: '' });
  view.end({ status: 'lost', meta: `✗ ${reason}`, actions: [followAgain(view.jobId, view.sending)] });
  console.warn(`[davudov] 接回后台任务失败：${reason}${detail ? ` — ${detail}` : ''}`);
}

/** Writes down the end of a turn: its answer, how it went, and what the user can do now. */
function showOutcome(view: RunView, ok: boolean, info: RunInfo): void {
  const { bubble } = view;
  if (info.artifacts?.length) {
    mergeArts(bubble, info.artifacts, { final: true });
    announce('artifacts-updated', { count: info.artifacts.length });
  }
  const answer = info.answer || bubble.text;
  if (answer || ok) view.showAnswer(answer || '（后台任务已结束，没有输出）');
  if (info.agents?.length) {
    applyAgents(bubble, info.agents, { final: true, control: info.team });
    void showHeldWrites(bubble, { sessionId: S.sessionId, turnId: info.turnId, members: info.agents.length });
  }
  attachTraceButton(bubble, info.turnId);
  attachChangeRow(bubble, { turnId: info.turnId, count: info.changeCount });
  if (ok) {
    showSuccess(view, info, Boolean(info.plan && answer));
    remember('bot', answer, '', bubble.files);
  } else if (info.error === 'cancelled') showStopped(view, info);
  else showFailure(view, info);
}

function showSuccess(view: RunView, info: RunInfo, isPlan: boolean): void {
  const { bubble, mode } = view;
  const away = mode === 'attach';
  const steps = bubble.run!.steps.length;
  const now = clockTime();
  const planned = away ? '计划已出（后台任务，未执行）' : '计划已出 · 等你确认';
  const text = isPlan ? planned : away ? '已完成（后台任务）' : '已完成';
  changeRun(bubble, { mark: 'done', text, time: `用时 ${elapsedText(info.elapsedMs || view.elapsed())}` });
  if (isPlan) mountPlanCard(bubble, bubble.text);
  for (const older of bubbles.filter(canBeMadeAnew)) change(older, { actions: [] }); // only the newest can
  const turn = view.sending?.turn;
  view.end({
    status: 'ok',
    meta: isPlan ? `计划 · ${now}` : steps ? `执行了 ${steps} 步 · ${now}` : now,
    actions: turn && !isPlan ? [regenerate(turn)] : [],
  });
}

function canBeMadeAnew({ actions }: Bubble): boolean {
  return actions.some(({ kind }) => kind === 'regenerate');
}

function showStopped(view: RunView, info: RunInfo): void {
  const { bubble, sending } = view;
  cancelRunning(bubble);
  const time = `用时 ${Math.round((info.elapsedMs || view.elapsed()) / 1000)} 秒`;
  changeRun(bubble, { mark: 'stopped', text: '已停止', time });
  view.end({
    status: 'cancelled',
    meta: '已停止（服务端子进程已结束）',
    actions: info.plan || sending?.turn?.plan ? [] : [goOn('continue', bubble, sending?.turn)],
  });
}

function showFailure(view: RunView, info: RunInfo): void {
  const { bubble, sending } = view;
  const error = info.error ?? '';
  const turn = sending?.turn;
  const keyless = /missing_api_key|no_api_key/i.test(error);
  changeRun(bubble, { mark: 'failed', text: '执行失败', time: '' });
  const ways = [...retry(turn), ...(info.plan ? [] : [goOn('resume', bubble, turn)]), ...(keyless ? [SETUP] : [])];
  view.end({
    status: 'failed',
    meta: `✗ ${friendlyError(error, speaksForItself(error) ? '' : view.failureDetail)}`,
    actions: ways,
  });
  remember('bot', `✗ ${friendlyError(error)}`, '', [], { failed: true });
  if (keyless && turn && !isProgrammatic(turn)) keepUnsent(turn.text);
}
