import { failureText } from '#kit';
import { sessionHistory } from '../../data/chat/sessions.ts';
import { S } from '../chat-state.ts';
import { CUT_OFF, compared, mergeHistory } from '../history/history-rows.ts';
import type { HistoryRow, Sending } from '../records.ts';
import { forgetJob } from './kept.ts';
import { fail, finish } from './run-outcome.ts';
import type { RunView } from './run-view.ts';
import { saidBy } from './said.ts';

/**
 * The gateway holds the job no more: it was started anew, or the turn ended long ago. What the history has of the turn
 * tells how it ended. Only one that was cut off may be sent again, or an order could be carried out twice.
 */
export async function endForgotten(view: RunView): Promise<void> {
  forgetJob();
  const reply = S.sessionId ? await sessionHistory(S.sessionId) : null;
  if (reply && !reply.ok && reply.status !== 404) {
    return fail(view, `接回失败：${failureText(reply)}`, `/sessions/${S.sessionId}`);
  }
  const row = answerTo(view.sending, mergeHistory(reply?.data?.messages ?? []));
  if (!row || row.status === 'running') {
    finish(view, false, { answer: view.bubble.text, error: CUT_OFF });
    return;
  }
  const { text: answer, status, plan, arts: artifacts } = row;
  finish(view, status === 'ok', { answer, error: status === 'cancelled' ? status : row.error, plan, artifacts });
}

/** What the history holds of the newest turn, if that is the one that was sent. */
function answerTo(sending: Sending | undefined, rows: HistoryRow[]): HistoryRow | null {
  const [question, answer] = rows.slice(-2);
  if (question?.role !== 'user' || answer?.role !== 'bot') return null;
  return !sending || compared(saidBy(sending).text) === compared(question.text) ? answer : null;
}
