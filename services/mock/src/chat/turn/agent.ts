import { setTimeout as wait } from 'node:timers/promises';
import type { ChatEvent } from '#contracts/chat';
import type { TurnEvent, TurnResult } from '#contracts/turns';
import { devKeyFor } from '#dataauth';
import { servicesConfig } from '#profile';
import { askStream, type TurnOptions } from '#runtime';
import type { ChatJob } from '../../chat-jobs.ts';
import * as variables from '../../variables.ts';
import type { TurnOutcomes } from './outcomes.ts';
import { buildPrompt } from './prompt.ts';
import type { Turn } from './request.ts';

const LOCK_WAIT_MS = 3000;

/** Hands the turn to the agent, once more when another run held the lock of its sandbox. */
export async function askAgent(
  turn: Turn,
  job: ChatJob,
  outcomes: TurnOutcomes,
  send: (event: ChatEvent) => void,
): Promise<TurnResult> {
  const { appId, sessionId, permission, fileAccess, mode, plan, skills, effectivePlugins: plugins } = turn;
  const onDshEvent = (event: TurnEvent) => {
    send(event);
    outcomes.observe(event);
  };
  const options: TurnOptions = {
    message: await buildPrompt(turn),
    appId,
    sessionId,
    permission,
    dataKey: await dataKeyFor(appId),
    fileAccess,
    mode,
    plan,
    skills,
    plugins,
    jobId: job.id,
    onEvent: onDshEvent,
    onQueued: () => send({ kind: 'thinking', text: '前面还有一个任务在进行，这一条排队中…' }),
    isWaiting: () => job.pending !== null,
  };
  const first = await askUnlessCancelled(job, { ...options, beforeRun: outcomes.begin });
  if (!isLockConflict(first)) return first;
  send({ kind: 'thinking', text: '沙箱锁冲突，正在重试…' });
  await wait(LOCK_WAIT_MS);
  return askUnlessCancelled(job, options);
}

/** With this key the turn's tools reach the data of its app. A data service knows only keys that it issued itself. */
export async function dataKeyFor(appId: string): Promise<string> {
  const { configured, data } = servicesConfig();
  if (configured) return data.apiKey;
  return variables.dataKey('DATA_API_KEY') || (await devKeyFor(appId)) || '';
}

/** A cancel that comes while no run exists yet has nothing to stop, so none may start after it. */
async function askUnlessCancelled(job: ChatJob, options: TurnOptions): Promise<TurnResult> {
  if (job.status === 'running') return askStream(options);
  return { ok: false, error: 'cancelled', detail: '', answer: job.text, sessionId: job.sessionId, attempts: 0 };
}

function isLockConflict(result: TurnResult): boolean {
  return !result.ok && /^sandbox_lock$|dsh-acl-locks|acl .*lock/i.test(result.error || result.detail);
}
