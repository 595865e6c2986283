import { setTimeout as wait } from 'node:timers/promises';
import type { ArtifactRecord, TraceStep } from '#contracts/chat';
import type { MessageStatus } from '#contracts/sessions';
import { readWorkspaceDir } from '#profile';
import { type ChatJob, traceForStore } from '../../chat-jobs.ts';
import { markPlan } from '../../chat-plan.ts';
import { moveGoal } from '../../goal-store.ts';
import { recordSession } from '../../sessions/title-index.ts';
import {
  type ChatStore,
  INTERRUPTED_TEXT,
  type MessagePatch,
  PENDING_PREFIX,
  withChatStore,
} from '../../store/index.ts';
import type { Turn } from './request.ts';

/** The two messages of a turn in the chat database. */
export interface TurnRecord {
  /** The session that holds them: for a new one a stand-in, until the agent runtime names it. */
  writeAs: string;
  /** Whether that session is in the list by now. */
  listed: boolean;
  persistAt: number;
  /** 0 until it could be stored. */
  questionId: number;
  /** Names the turn; 0 until it could be stored. */
  assistantRowId: number;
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
export async function storeStart(turn: Turn, jobId: string, persistAt: number): Promise<TurnRecord> {
  const pendingKey = turn.sessionId ? '' : PENDING_PREFIX + jobId;
  const writeAs = turn.sessionId || pendingKey;
  const record: TurnRecord = { writeAs, listed: false, persistAt, questionId: 0, assistantRowId: 0 };
  await inStore('开始', (store) => addMessages(store, turn, record));
  return record;
}

/** The agent runtime has named the session that it works in: the turn belongs there from now on. */
export async function nameSession(turn: Turn, record: TurnRecord, sessionId: string): Promise<void> {
  await inStore('命名', (store) => enterSession(store, turn, record, sessionId));
  noteSession(turn, sessionId, 0);
}

const SAVE_EVERY_MS = 3000;
/** Of each turn at work, how it is stored when the gateway has to end. */
const atWork = new Set<() => Promise<unknown>>();

/**
 * Stores the answer while it grows, and what was done for it: a gateway that dies takes no more than the last seconds with
 * it, and whoever has ordered a write still sees that it waits for its approver.
 */
export function saveAsItGrows(turn: Turn, record: TurnRecord, job: ChatJob): () => void {
  let saved = { text: '', steps: 0 };
  const save = (patch: MessagePatch) =>
    inStore('进行中', (store) =>
      store.finalizeMessage(record.assistantRowId, { text: storedAnswer(turn, job.text), ...patch }),
    );
  const timer = setInterval(async () => {
    const { text, timeline } = job;
    const steps = timeline.filter(({ status }) => status !== 'running').length;
    if (text === saved.text && steps === saved.steps) return;
    const news = steps === saved.steps ? {} : { trace: traceForStore(timeline) };
    saved = { text, steps };
    // Each further try would hold the whole gateway up for as long as it waits for a locked database.
    if (!(await save(news))) clearInterval(timer);
  }, SAVE_EVERY_MS);
  const interrupt = () => {
    const end = job.status === 'cancelled' ? 'cancelled' : null;
    return save({ status: end ?? 'failed', error: end ?? INTERRUPTED_TEXT, trace: traceForStore(job.timeline) });
  };
  atWork.add(interrupt);
  return () => {
    clearInterval(timer);
    atWork.delete(interrupt);
  };
}

/** Stores the turns at work as interrupted: the gateway is about to end, and they with it. */
export async function storeInterrupted(): Promise<void> {
  await Promise.all([...atWork].map((interrupt) => interrupt()));
}

/** Stores how the turn ended. What a locked database or a full disk refuses now is written later. */
export async function storeEnd(turn: Turn, record: TurnRecord, end: TurnEnd): Promise<void> {
  const write = () =>
    inStore('收尾', async (store) => {
      await addMessages(store, turn, record);
      await enterSession(store, turn, record, end.sessionId || turn.sessionId);
      // Files are named by their answer, which may have got its own id only now.
      const artifacts = end.artifacts.map((file) => ({
        ...file,
        id: file.id.replace(/^a_\d+/, `a_${record.assistantRowId}`),
      }));
      await store.finalizeMessage(record.assistantRowId, {
        text: storedAnswer(turn, end.answer),
        status: end.status,
        error: end.error,
        artifacts: artifacts.length ? artifacts : null,
        trace: end.trace.length ? end.trace : null,
      });
    });
  if (!(await write())) void writeLater(write);
}

async function writeLater(write: () => Promise<boolean>): Promise<void> {
  for (const seconds of [1, 10, 60, 600, 3600]) {
    await wait(seconds * 1000, undefined, { ref: false });
    if (await write()) return;
  }
}

/** False after a warning: the turn itself goes on whatever the database does. */
async function inStore(step: string, write: (store: ChatStore) => Promise<unknown>): Promise<boolean> {
  const written = await withChatStore(`/chat/stream ${step}`, `会话落库(${step})失败`, async (store) => {
    await write(store);
    return true;
  });
  return written ?? false;
}

async function addMessages(store: ChatStore, turn: Turn, record: TurnRecord): Promise<void> {
  const { writeAs: sessionId, persistAt: at } = record;
  const attachments = turn.attachments.length ? turn.attachments : null;
  const question = { sessionId, role: 'user', text: turn.userText, attachments, at } as const;
  const answer = { sessionId, role: 'assistant', status: 'running', at } as const;
  record.questionId ||= (await store.appendMessage(question)).id;
  record.assistantRowId ||= (await store.appendMessage(answer)).id;
}

async function enterSession(store: ChatStore, turn: Turn, record: TurnRecord, id: string): Promise<void> {
  if (!id || id.startsWith(PENDING_PREFIX)) return;
  if (id !== record.writeAs) {
    // The agent runtime may have lost the session that was asked for: what was answered there stays there.
    const isLost = record.writeAs === turn.sessionId;
    if (isLost) await moveGoal(turn.sessionId, id);
    if (isLost && (await hasAnswers(store, turn.sessionId))) {
      await store.moveMessages([record.questionId, record.assistantRowId], id);
    } else await store.moveSession(record.writeAs, id);
    Object.assign(record, { writeAs: id, listed: false });
  }
  if (record.listed) return;
  const { title, appId, mode } = turn;
  await store.upsertSession({ id, title, appId, mode, cwd: readWorkspaceDir(), at: record.persistAt });
  record.listed = true;
}

/** A session whose every turn was cut off before the agent spoke goes on under its new id as a whole. */
async function hasAnswers(store: ChatStore, sessionId: string): Promise<boolean> {
  const messages = await store.getMessages(sessionId, { newest: true });
  return messages.some(({ role, text }) => role === 'assistant' && text !== '');
}

function storedAnswer(turn: Turn, answer: string): string {
  return turn.plan ? markPlan(answer) : answer;
}

/** Puts the session into the title index, by which it is listed also where there is no database. */
export function noteSession(turn: Turn, sessionId: string, turns: 0 | 1): void {
  const { title, appId, mode, sessionPlugins: plugins } = turn;
  try {
    recordSession({ sessionId, title, appId, turns, mode, plugins });
  } catch {
    // without its line the session is listed a little later
  }
}
