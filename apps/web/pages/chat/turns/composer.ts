import { describeError } from '#common/text';
import { store } from '#kit';
import { S } from '../chat-state.ts';
import { takeFiles } from '../composer/chat-attach.ts';
import { clearQuote, quotePayload } from '../composer/chat-quote.ts';
import { $, addNotice, type Bubble, scrollToEnd } from '../messages/index.ts';
import { markAllPlanExecuted, onPlanWithdrawn, PLAN_EXEC_TEXT } from '../plan/chat-plan.ts';
import {
  clipText,
  currentQueue,
  enqueue,
  isProgrammatic,
  isTyped,
  moveQueueItemTop,
  queueFull,
  queuePaused,
  renderQueue,
  takeQueueItem,
  unpauseQueue,
} from '../queue/queue.ts';
import type { QueueItem, Sending, SendPayload } from '../records.ts';
import { cancelCurrent, onJobOver } from './chat-job.ts';
import { keepWords, LAST_SEND_KEY } from './kept.ts';
import { sendNow } from './send.ts';

const DUPLICATE_MS = 6000;
const INTERRUPT_MS = 8000;

/** Sends what stands in the composer: at once when the page is idle, else when its turn comes. */
export function send(): void {
  const input = $('input') as HTMLTextAreaElement;
  if (!canSubmit({ text: input.value.trim(), attach: S.pendingAttach })) return;
  const message = { text: input.value.trim(), attach: takeFiles(), ...quotePayload() };
  input.value = '';
  keepWords();
  clearQuote(); // it goes with this message; another one may be picked for the next
  add(message);
}

/** Sends a ready-made question. What the user was writing stays in the composer. */
export function sendText(text: string): void {
  const input = $('input') as HTMLTextAreaElement;
  if (canSubmit({ text })) add({ text });
  else if (!input.value.trim()) input.value = text;
}

/** Whether a message is taken now. One that is not stays where it is. */
function canSubmit(message: SendPayload): boolean {
  if (!message.text && !message.attach?.length) return false;
  if (queueFull()) {
    addNotice('待发送队列最多 20 条，请先等当前任务结束、删掉几条或点「立即」；这条没有丢掉，还在输入框里。');
    return false;
  }
  const atOnce = S.ready && !S.busy && !queuePaused() && currentQueue().items.length === 0;
  if (atOnce && isDuplicate(message)) return false;
  if (atOnce) scrollToEnd(); // a message that waits must not pull him away from what he reads meanwhile
  return true;
}

/** Carries out an approved plan. */
export function sendPlanExecution(plan: string): boolean {
  const planContext = plan.trim();
  if (!planContext) addNotice('这张计划卡没有正文，没法直接执行；请点「改一改」重新描述任务。');
  else if (queueFull()) addNotice('待发送队列最多 20 条，请先等当前任务结束或删掉几条；这条计划还没开始执行。');
  else {
    withdrawPlan(planContext); // asked for twice while another turn runs, it is still carried out once
    add({ text: PLAN_EXEC_TEXT, planContext });
    return true;
  }
  return false;
}

/** Queues a round that the user did not type. A paused queue refuses it: the user wants nothing to run by itself. */
export function enqueueProgrammatic(round: Pick<SendPayload, 'text' | 'prompt' | 'goal' | 'schedule'>): boolean {
  const text = round.text.trim();
  if (!text || queueFull() || queuePaused()) return false;
  add({ ...round, text });
  return true;
}

function add(item: SendPayload): void {
  unpauseQueue();
  enqueue(planned(item));
  pumpQueue();
}

/**
 * Whether a message only asks for a plan is settled when it is made, whatever the switch says when it goes out. One that
 * did still does when it is sent again.
 */
function planned(turn: SendPayload): SendPayload {
  return { ...turn, plan: !turn.planContext && (turn.plan || S.chosen.plan) };
}

/** Repeats an ended turn or carries it on. Not queued: the user did not write it. */
export async function sendAgain(sending: Sending, instead?: Bubble): Promise<void> {
  if (S.busy || !S.ready) return;
  scrollToEnd();
  try {
    await sendNow(sending.do === 'send' ? { do: 'send', turn: planned(sending.turn) } : sending, instead);
  } catch (fault) {
    addNotice(`${sending.do === 'send' ? '重试' : '继续'}失败：${describeError(fault)}`);
  }
  pumpQueue();
}

let dispatching = false;

/** Sends the next message of the queue if the page is idle. */
export function pumpQueue(): void {
  renderQueue();
  const next = currentQueue().items[0];
  if (!S.ready || dispatching || S.busy || queuePaused() || !next) return;
  dispatching = true;
  dispatch(next).finally(() => {
    dispatching = false;
    S.interrupting = false;
    setTimeout(pumpQueue);
  });
}

type LastLook = (round: QueueItem) => unknown;
const lastLooks = new Set<LastLook>();

/**
 * Before a round goes out that the user did not type, `look` may set it right or take it out of the queue: what it is for
 * may have been changed or given up while it waited.
 */
export function beforeRound(look: LastLook): void {
  lastLooks.add(look);
}

async function dispatch(item: QueueItem): Promise<void> {
  if (isProgrammatic(item)) {
    for (const look of lastLooks) await look(item);
    if (S.busy || queuePaused()) return; // the user has done something else meanwhile
  }
  if (!takeQueueItem(item.id)) return; // before anything is posted, so that it can never go out twice
  if (isTyped(item)) {
    if (isDuplicate(item)) {
      addNotice(`「${clipText(item.text, 24)}」与 6 秒内刚发出的一条相同，已跳过（防重复提交）。`);
      return;
    }
    store.setJson(LAST_SEND_KEY, { text: item.text, at: Date.now() });
  }
  if (item.planContext) markAllPlanExecuted();
  const { id, at, ...turn } = item;
  try {
    await sendNow({ do: 'send', turn });
  } catch (fault) {
    console.warn('[davudov] 排队消息发送失败：', fault);
    addNotice(`这条排队消息发送失败：${describeError(fault)}，队列继续。`);
  }
}

/** The same text sent a moment ago is a double click, not a second question; files of its own make it one. */
function isDuplicate({ text, attach }: SendPayload): boolean {
  const last = store.getJson<{ text: string; at: number }>(LAST_SEND_KEY);
  return !attach?.length && last?.text === text && Math.abs(Date.now() - last.at) < DUPLICATE_MS;
}

let interruptTimer = 0;

/** Stops the current turn so that this message goes next. */
export async function interruptQueueItem(id: string): Promise<void> {
  moveQueueItemTop(id);
  unpauseQueue();
  if (!S.busy) return pumpQueue();
  S.interrupting = true;
  renderQueue();
  clearTimeout(interruptTimer);
  interruptTimer = window.setTimeout(() => {
    S.interrupting = false; // the stopped turn never wound down; the message stays first in line
    renderQueue();
  }, INTERRUPT_MS);
  await cancelCurrent();
  pumpQueue();
}

export function resumeQueue(): void {
  unpauseQueue();
  pumpQueue();
}

onJobOver(pumpQueue);

/** Takes a plan out of the queue that was approved while another turn ran. */
function withdrawPlan(plan: string): void {
  for (const { id, planContext } of [...currentQueue().items]) if (planContext === plan) takeQueueItem(id);
}

onPlanWithdrawn(withdrawPlan);
