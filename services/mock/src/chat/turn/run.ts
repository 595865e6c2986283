import { setImmediate as nextTurn } from 'node:timers/promises';
import { describeError, serial } from '#common';
import type { ChatEvent, ChatStreamEvent, DoneEvent } from '#contracts/chat';
import type { TurnResult } from '#contracts/turns';
import { readWorkspaceDir } from '#profile';
import { resolveModelConfig } from '#runtime';
import { type ChatJob, emit, jobAgents, traceForStore } from '../../chat-jobs.ts';
import { teamControl } from '../../chat-team.ts';
import { recordUsage } from '../../diagnostics/usage-log.ts';
import { askAgent } from './agent.ts';
import { type TurnOutcomes, watchOutcomes } from './outcomes.ts';
import { nameSession, noteSession, saveAsItGrows, storeEnd, storeStart, type TurnEnd } from './record.ts';
import type { Turn } from './request.ts';
import { auditSource } from './source-audit.ts';

/**
 * Runs one turn, from its first event to its stored answer. Every event goes into the job and to `show`, the
 * connection that asked for the turn; the turn goes on when nobody reads it. Whatever fails, the job ends.
 */
export async function runTurn(turn: Turn, job: ChatJob, show: (event: ChatStreamEvent) => void): Promise<void> {
  const send = (event: ChatEvent) => show(emit(job, event));
  const persistAt = Date.now();
  const { appId, sessionId, mode, sessionPlugins: plugins, disabledPlugins } = turn;
  send({ kind: 'start', appId, sessionId, jobId: job.id, mode, plugins, disabledPlugins });
  auditSource(turn, persistAt);
  const record = await storeStart(turn, job.id, persistAt);
  // Whoever hears of the session's name will ask for it, so it is stored first; all other events keep their order.
  const inTurn = (next: () => Promise<void> | void) => serial(`events of ${job.id}`, next);
  const relay = (event: ChatEvent) =>
    inTurn(async () => {
      if (event.kind === 'session') await nameSession(turn, record, event.sessionId);
      send(event);
    });
  const outcomes = watchOutcomes(record.assistantRowId, readWorkspaceDir(), (artifact) =>
    relay({ kind: 'artifact', artifact }),
  );
  const stopSaving = saveAsItGrows(turn, record, job);
  const result = await askAgent(turn, job, outcomes, relay).catch((error) => brokenOff(job, error));

  await outcomes.sweep();
  await inTurn(() => {});
  const end = await endOf(turn, job, result, outcomes);
  noteTurn(turn, end, result);
  send(doneEvent(turn, job, end, result, record.assistantRowId));
  stopSaving();
  await nextTurn(); // only now does it leave, and the answer never waits for the database
  await storeEnd(turn, record, end);
}

function brokenOff(job: ChatJob, error: unknown): TurnResult {
  console.warn(`[davudov] 这一轮意外中断：${describeError(error)}`);
  return { ok: false, error: 'internal_error', detail: '', answer: job.text, sessionId: job.sessionId, attempts: 0 };
}

async function endOf(turn: Turn, job: ChatJob, result: TurnResult, outcomes: TurnOutcomes): Promise<TurnEnd> {
  const sessionId = result.sessionId || turn.sessionId;
  const end = {
    sessionId,
    answer: result.answer,
    artifacts: outcomes.artifacts(),
    trace: traceForStore(job.timeline),
    changeCount: await outcomes.saveChanges(sessionId),
  };
  // The run of a cancelled turn only looks like a failed one.
  if (job.status === 'cancelled') return { ...end, status: 'cancelled', error: 'cancelled' };
  return result.ok ? { ...end, status: 'ok', error: '' } : { ...end, status: 'failed', error: result.error };
}

function noteTurn(turn: Turn, { sessionId }: TurnEnd, result: TurnResult): void {
  noteSession(turn, sessionId, 1);
  const model = resolveModelConfig().model || 'deepseek-flash';
  const ms = result.ok ? result.elapsedMs : 0;
  recordUsage({ sessionId, model, ms, ok: result.ok, appId: turn.appId });
}

function doneEvent(turn: Turn, job: ChatJob, end: TurnEnd, result: TurnResult, assistantRowId: number): DoneEvent {
  return {
    kind: 'done',
    ok: end.status === 'ok',
    answer: end.answer,
    sessionId: end.sessionId,
    ...(result.ok ? { elapsedMs: result.elapsedMs } : {}),
    error: end.error || null,
    ...(turn.plan ? { plan: true } : {}),
    artifacts: end.artifacts,
    turnId: assistantRowId ? String(assistantRowId) : '',
    changeCount: end.changeCount,
    agents: jobAgents(job),
    team: teamControl(),
  };
}
