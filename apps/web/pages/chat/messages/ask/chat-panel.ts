import type { AskAnswer, AskDoneEvent, AskQuestion } from '#contracts/chat';
import { sayAloud } from '#kit';
import { answerQuestion, skipQuestion } from '../../../data/chat/chat.ts';
import { askNoted, askSeen, S } from '../../chat-state.ts';
import { $ } from '../conversation.ts';
import { addNotice } from '../notice.ts';
import { runTextHintMaybe } from '../steps/run-changes.ts';
import { type AskPanelController, mountAskPanel } from './ask-card.ts';
import { normalizeQuestion, type PanelQuestion, selectionLabel } from './chat-askpanel.ts';

/** The one panel of the page. A question lives on its job, so whoever puts the panel away loses nothing. */
let panel: { jobId: string; controller: AskPanelController } | undefined;

const FAILURES: Record<string, string> = {
  question_expired: '这个问题已失效（任务已结束或被停止）',
  question_already_answered: '这个问题已经回答过了',
  answer_required: '先选一项，或输入你的答案',
};

/**
 * Opens the panel for a waiting question of a job, the page's active one when none is named. A question that the user
 * has put away stays away until the page is loaded again.
 */
export function openAskPanel(asked: Partial<AskQuestion>, jobId = S.activeJobId): void {
  const question = normalizeQuestion(asked);
  const host = $('askHost');
  if (!host || question?.status !== 'waiting') return;
  askSeen.set(question.id, question);
  if (panel?.jobId === jobId && panel.controller.question.id === question.id) return;
  closeAskPanel();
  const controller = mountAskPanel(host, {
    question,
    onSubmit: (answer) => submitAsk(jobId, answer, question),
    onSkip: () => skipAsk(jobId, question),
  });
  panel = { jobId, controller };
  sayAloud(`需要你确认：${question.question}`);
}

export function closeAskPanel(): void {
  panel?.controller.destroy();
  panel = undefined;
}

async function submitAsk(jobId: string, answer: AskAnswer, question: PanelQuestion): Promise<void> {
  const reply = await answerQuestion(jobOf(jobId), answer);
  if (!reply.status) {
    console.warn(`[davudov] 提交回答失败（网络）：${reply.message || reply.error}`);
    throw new Error('网络不通，回答没提交成功，请重试');
  }
  if (!reply.ok) {
    const code = reply.message || `HTTP ${reply.status}`;
    console.warn(`[davudov] 提交回答失败：${code}`);
    throw new Error(FAILURES[code] ?? `提交失败：${code}`);
  }
  const selected = answer.optionIndexes.map((number) => number - 1);
  noteOnce(question.id, () => askNotice(`你的选择：${selectionLabel(question, { selected, text: answer.text })}`));
  forget(question.id);
  runTextHintMaybe();
}

async function skipAsk(jobId: string, question: PanelQuestion): Promise<void> {
  const reply = await skipQuestion(jobOf(jobId), question.id);
  if (!reply.status) {
    console.warn(`[davudov] 跳过问题失败（网络）：${reply.message || reply.error}`);
    throw new Error('网络不通，没跳过成功，请重试');
  }
  if (!reply.ok) throw new Error(`跳过失败：HTTP ${reply.status}`);
  noteOnce(question.id, () => askNotice('已跳过这个问题，任务按未回答继续。'));
  forget(question.id);
}

function jobOf(jobId: string): string {
  const job = jobId || S.activeJobId;
  if (!job) throw new Error('不知道这个问题属于哪一轮任务');
  return job;
}

/** Closes the panel of a settled question and writes down, once, how it ended. */
export function onAskDone({ qid, status, selected, text }: AskDoneEvent): void {
  forget(qid);
  if (status === 'answered') {
    const known = askSeen.get(qid);
    const label = known
      ? selectionLabel(known, { selected: selected.map((number) => number - 1), text })
      : selected.length
        ? `第 ${selected.join('、')} 项`
        : text;
    noteOnce(qid, () => label && askNotice(`你的选择：${label}`));
  } else if (status === 'expired') {
    noteOnce(qid, () => addNotice('这个问题已失效（超时或任务结束），任务按未回答继续。'));
  } else if (status === 'skipped') noteOnce(qid, () => addNotice('已跳过这个问题，任务继续。'));
}

function forget(qid: string): void {
  if (panel?.controller.question.id === qid) closeAskPanel();
}

/** The reply to an answer and the event that follows it come in any order, and a replay brings the event again. */
function noteOnce(qid: string, write: () => void): void {
  if (askNoted.has(qid)) return;
  askNoted.add(qid);
  write();
}

/** Appends a line about a choice of the user's: his words, not the model's. */
export function askNotice(text: string): void {
  addNotice(text, 'ask-notice');
}

/** Forgets which questions have their line; called whenever the conversation is emptied. */
export function clearAskNotices(): void {
  askNoted.clear();
}
