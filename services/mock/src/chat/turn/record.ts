import { describeError } from '#common';
import type { ArtifactRecord, TraceStep } from '#contracts/chat';
import type { MessageStatus } from '#contracts/sessions';
import { readWorkspaceDir } from '#runtime';
import { PENDING_PREFIX, tryChatStore } from '../../store/index.ts';
import { markPlan } from '../texts/plan.ts';
import type { Turn } from './request.ts';

/** The two messages of a turn in the chat database. */
export interface TurnRecord {
  /** The session that holds them: for a new one a stand-in, until the agent runtime names it. */
  sessionId: string;
  startedAt: number;
  /** 0 when it could not be stored. */
  questionId: number;
  /** Names the turn; 0 when it could not be stored. */
  answerId: number;
}

export interface TurnEnd {
  /** Empty when the agent runtime never named the session. */
  sessionId: string;
  answer: string;
  status: Exclude<MessageStatus, 'running'>;
  error: string;
  artifacts: ArtifactRecord[];
  trace: TraceStep[];
  /** Files that the turn changed. */
  changeCount: number;
}

/** Stores the question, and an answer that still runs: if the gateway dies, the next start finds both. */
export async function storeStart(turn: Turn, jobId: string, startedAt: number): Promise<TurnRecord> {
  const sessionId = turn.sessionId || PENDING_PREFIX + jobId;
  const record: TurnRecord = { sessionId, startedAt, questionId: 0, answerId: 0 };
  const store = await tryChatStore('/chat/stream 开始');
  if (!store) return record;
  const attachments = turn.attachments.length ? turn.attachments : null;
  try {
    const question = { sessionId, role: 'user', text: turn.userText, attachments, at: startedAt } as const;
    record.questionId = (await store.appendMessage(question)).id;
    const answer = { sessionId, role: 'assistant', status: 'running', at: startedAt } as const;
    record.answerId = (await store.appendMessage(answer)).id;
  } catch (error) {
    console.warn(`[davudov] 会话落库(开始)失败：${describeError(error)}`);
  }
  return record;
}

/** Brings the turn's messages to their session, and stores how the turn ended. */
export async function storeEnd(turn: Turn, record: TurnRecord, end: TurnEnd): Promise<void> {
  const store = await tryChatStore('/chat/stream 收尾');
  if (!store) return;
  const { startedAt: at, questionId, answerId } = record;
  const { answer, status, error } = end;
  const cwd = readWorkspaceDir();
  try {
    const target = end.sessionId || turn.sessionId;
    if (target && target !== record.sessionId) {
      // A new session has its id now, or the agent runtime had lost the session and went on in a new one.
      if (turn.sessionId) await store.moveMessages([questionId, answerId], target);
      else await store.moveSession(record.sessionId, target);
    }
    if (target)
      await store.upsertSession({ id: target, title: turn.title, appId: turn.appId, mode: turn.mode, cwd, at });
    if (!answerId) return;
    await store.finalizeMessage(answerId, {
      text: turn.plan ? markPlan(answer) : answer,
      status,
      error,
      artifacts: end.artifacts.length ? end.artifacts : null,
      trace: end.trace.length ? end.trace : null,
    });
  } catch (fault) {
    console.warn(`[davudov] 会话落库(收尾)失败：${describeError(fault)}`);
  }
}
