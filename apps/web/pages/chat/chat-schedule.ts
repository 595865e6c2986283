import { cutPoints } from '#common/text';
import type { DueItem, RunnerState } from '#contracts/schedules';
import type { Reply } from '#kit';
import { dueRuns, notePresence, reportRun, scheduleList } from '../data/chat/schedules.ts';
import { S } from './chat-state.ts';
import { addNotice } from './messages/index.ts';
import { takeQueueItem } from './queue/queue.ts';
import type { QueueItem } from './records.ts';
import { beforeRound, enqueueProgrammatic } from './turns/composer.ts';
import { addRoundDoneHook, type RoundDoneInfo } from './turns/send.ts';

// The gateway knows when a task is due, but starts no turn: this page runs it like any message, where its user sees it.

const HEARTBEAT_MS = 15_000;
const POLL_MS = 10_000;
const LEAST_MS = 500;
const RESULT_MAX = 200;

/** Present while the runner runs. */
let running: AbortController | undefined;

/**
 * Tells the gateway at once that a chat page is open, and asks for due runs as soon as the messages that waited before a
 * reload are back in the queue: a run goes behind them.
 */
export async function initScheduleRunner(queueRestored = Promise.resolve()): Promise<void> {
  if (running) return;
  running = new AbortController();
  const { signal } = running;
  repeat(heartbeat, periodOf('schedbeat', HEARTBEAT_MS), signal);
  await Promise.allSettled([queueRestored]);
  if (!signal.aborted) repeat(pollDue, periodOf('schedpoll', POLL_MS), signal);
}

export function stopScheduleRunner(): void {
  running?.abort();
  running = undefined;
}

function repeat(step: () => unknown, everyMs: number, signal: AbortSignal): void {
  step();
  const timer = setInterval(step, everyMs);
  signal.addEventListener('abort', () => clearInterval(timer));
}

/** A period that the page's address may set. */
function periodOf(name: string, usual: number, search = location.search): number {
  const asked = Number(new URLSearchParams(search).get(name));
  return asked ? Math.max(asked, LEAST_MS) : usual;
}

export function heartbeat(): Promise<Reply<RunnerState>> {
  return notePresence(S.sessionId);
}

/** Takes the due runs, which the gateway hands out only once, and gives those that were queued. */
export async function pollDue(): Promise<DueItem[]> {
  const reply = await dueRuns(S.sessionId);
  const queued: DueItem[] = [];
  for (const run of (reply.ok && reply.data?.items) || []) if (await queueRun(run)) queued.push(run);
  return queued;
}

async function queueRun(run: DueItem): Promise<boolean> {
  const { id, name, at, atText, enabled } = run;
  const missed = run.missed === true;
  if (missed) addNotice(`补跑 ${atText} 的定时任务「${name}」（关客户端期间到点的那一次，只补最近一次）。`);
  const schedule = { id, name, at, missed, ...(enabled ? {} : { byHand: true }) };
  if (enqueueProgrammatic({ text: `定时任务：${name}`, prompt: promptOf(run), schedule })) return true;
  addNotice(`定时任务「${name}」到点了，但待发送队列已暂停/已满，这一轮没跑；点「继续队列」后可以再点「立即跑」。`);
  await reportRun(id, { ok: false, message: '队列暂停/已满，未执行' });
  return false;
}

function promptOf({ name, atText, missed, prompt }: DueItem): string {
  const when = missed ? `（补跑：原定 ${atText}，当时客户端没开）` : `（到点：${atText}）`;
  return [`【定时任务 · ${name}】`, when, '', prompt].join('\n');
}

beforeRound(dropOutdated);

/** A run may wait for long behind a turn. Of a task that was deleted, rewritten or switched off meanwhile, none is wanted. */
async function dropOutdated({ id, prompt, schedule }: QueueItem): Promise<void> {
  const reply = schedule && (await scheduleList());
  if (!reply?.ok) return;
  const { enabled, items } = reply.data;
  const task = items.find((item) => item.id === schedule?.id);
  const stands = enabled && task && prompt?.endsWith(`\n${task.prompt}`) && (task.enabled || schedule?.byHand);
  if (!stands) takeQueueItem(id);
}

addRoundDoneHook(reportRound);

async function reportRound({ ok, answer, error, schedule }: RoundDoneInfo): Promise<void> {
  if (!schedule?.id) return;
  await reportRun(schedule.id, { ok, message: cutPoints(ok ? answer : error || '执行失败', RESULT_MAX) });
  if (!ok && error !== 'cancelled') addNotice(`定时任务「${schedule.name}」这一轮失败了：${error || '未知原因'}`);
}
