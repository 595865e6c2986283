/*
 * Opens the bubble of a turn and turns each event of the turn's stream into changes of that
 * bubble, its step list and its status line. The same function serves live events and those
 * replayed after the page was loaded again; only questions are treated differently then. The end
 * of a turn is not handled here: `done` and `session` events are dealt with by the caller.
 */
import type { ChatStreamEvent } from '#contracts/chat';
import { askSeen, S } from '../chat-state.ts';
import {
  appendBubble,
  applyAgentEvent,
  change,
  changeRun,
  followSoon,
  friendlyError,
  mergeArts,
  normalizeQuestion,
  onAskDone,
  openAskPanel,
  scrollToEnd,
  stepText,
} from '../messages/index.ts';
import { type RunMode, RunView } from './run-view.ts';

export { paintTrace, restoreTraceForSession } from '../trace/restore-trace.ts';
export { closeTrace, exportTrace, openTrace } from '../trace/run-trace.ts';
export { downloadMarkdown, traceFileName, traceMarkdown } from '../trace/trace-document.ts';
export type { RunView };

/** Opens the bubble of a turn at the end of the conversation. */
export function createRunView(mode: RunMode, startedAt = Date.now()): RunView {
  const view = new RunView(mode, startedAt);
  appendBubble(view.bubble);
  return view;
}

/** Shows one event of the turn. `replay`: it happened before the page came. */
export function applyRunEvent(view: RunView, event: ChatStreamEvent, replay = false): void {
  // Reading a job's events again starts from this number, so it moves on before the event is
  // drawn; an event without a number leaves it alone.
  if (event.seq) view.lastSeq = event.seq;
  const { bubble } = view;
  // Spread after the event below, so the fallback time replaces a missing or zero `t`.
  const at = { t: event.t || view.elapsed(), seq: event.seq };
  switch (event.kind) {
    case 'tool':
      view.addSteps({ ...event, ...at });
      view.setStatus(`${stepText(event.name)}…`);
      break;
    case 'tool_result':
      view.addSteps({ ...event, ...at });
      if (event.status === 'error') view.setStatus('有一步没成功，正在处理…');
      break;
    case 'thinking':
      // Once there is answer text or an open step, the status line already has something better to
      // say.
      if (bubble.text || view.stepOpen) break;
      view.setStatus(event.text || '正在分析请求…');
      if (event.text) view.hinted = true; // the reason for the silence is known
      break;
    case 'text':
      if (view.stepOpen) view.addSteps({ kind: 'text', ...at });
      // A `text` event carries only the next piece, while `text_replace` brings the whole answer.
      view.showAnswer(bubble.text + event.text);
      view.setStatus('正在整理结果…');
      break;
    case 'text_replace':
      view.showAnswer(event.text);
      if (!view.done) view.setStatus('已按模式压缩');
      break;
    case 'retry':
      // Undoes what an `error` event before the retry may have left: its detail, its meta line and
      // the failed mark.
      view.failureDetail = '';
      change(bubble, { meta: '' }); // the status line says why, and that the turn goes on
      changeRun(bubble, { mark: '', text: retryText(event.reason, event.waitMs) });
      break;
    case 'error':
      // Set before the meta line is built, which reads it.
      view.failureDetail = firstLine(event.detail);
      changeRun(bubble, { mark: 'failed', time: '' });
      change(bubble, { meta: `✗ ${friendlyError(event.message, view.failureDetail)}` });
      break;
    case 'ask': {
      const question = normalizeQuestion(event.question);
      if (!question) return;
      askSeen.set(question.id, question);
      // A replayed question is remembered above but opens its panel only if it is the one the job
      // still waits for; otherwise questions already settled would pop up again.
      if (replay && question.id !== view.pendingQid) return;
      view.setStatus('等你回答…');
      openAskPanel(event.question, S.activeJobId);
      break;
    }
    case 'ask_done':
      onAskDone(event);
      break;
    case 'artifact':
      mergeArts(bubble, [event.artifact]);
      break;
    case 'agent':
      applyAgentEvent(bubble, event);
      break;
    case 'detail_saved':
      change(bubble, { notice: `完整内容已保存到工作区：${event.path}（正文是压缩版，细节请看下面的成果卡）` });
      scrollToEnd();
      break;
  }
  if (event.kind !== 'text') followSoon(); // a card may have come; a text is followed as it is drawn
}

function retryText(reason: string, waitMs: number): string {
  if (reason === 'session_missing') return '会话已更新，正在继续…';
  // A missing or zero wait counts as 3000 ms, shown as 3 seconds; 4500 ms is shown as 5.
  return `${friendlyError(reason)}，${Math.round((waitMs || 3000) / 1000)} 秒后自动重试…`;
}

/**
 * Skips blank lines and trims the first one with text; missing or blank text gives ''.
 */
function firstLine(text = ''): string {
  return (
    text
      .split('\n')
      .find((line) => line.trim())
      ?.trim() ?? ''
  );
}
