/*
 * Draws the messages that wait to be sent, with buttons to edit, advance, send at once or delete
 * each. A press changes the queue through its own module or calls the actions handed to
 * initQueueUi, and the queue's change then redraws the tray. Which row waits for a second click is
 * kept here, outside the queue, so changing it has to ask for a redraw.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import { mount } from '#kit';
import { S } from '../chat-state.ts';
import { refocus } from '../controls/refocus.ts';
import { $, addNotice } from '../messages/index.ts';
import { switchPlan } from '../plan/chat-plan.ts';
import type { QueueItem, SendQueue } from '../records.ts';
import {
  clipText,
  currentQueue,
  moveQueueItemTop,
  onQueueChange,
  queueState,
  renderQueue,
  takeQueueItem,
} from './queue.ts';

/**
 * How long the first click on "立即" counts, in milliseconds.
 */
const CONFIRM_MS = 3000;

/** The item whose "立即" waits for its second click. */
let confirming = '';
let confirmTimer = 0;

/** What goes on with the turns: one message interrupts the current one, or a paused queue is taken up again. */
interface QueueActions {
  interrupt(id: string): unknown;
  resume(): unknown;
}

/**
 * Set before the first draw, since a paused queue reads the resume action while it is drawn.
 */
let actions: QueueActions;

export function initQueueUi(given: QueueActions): void {
  actions = given;
  const tray = $('queueTray');
  if (!tray) return;
  const draw = () => {
    const queue = currentQueue();
    tray.hidden = queue.items.length === 0 && !queue.paused; // a pause also holds scheduled tasks: it can be ended here
    queueMicrotask(refocus); // the pressed button may be gone with its row
    return trayOf(queue);
  };
  onQueueChange(mount(tray, draw));
}

/** Says once what a reload has cost the waiting messages. */
export function reportLostFiles(): void {
  const { items } = currentQueue();
  const lost = items.reduce((sum, item) => sum + (item.lostAttach ?? 0), 0);
  // Stays silent when every file survived, even if messages were restored.
  if (lost === 0) return;
  addNotice(
    `刷新后恢复了 ${items.length} 条待发送消息，其中 ${lost} 个附件没有恢复（浏览器不允许保留本地文件），需要的话请重新添加。`,
  );
}

function trayOf(queue: SendQueue): TemplateResult {
  return html`
    <div class="queue-head">
      <span class="queue-title" aria-live="polite" aria-atomic="true">待发送 ${queue.items.length} 条</span>
      ${
        queue.paused
          ? html`<span class="tag warn">队列已暂停</span>
            <button type="button" class="small" title="继续按顺序发送队列里的消息" @click=${actions.resume}>继续队列</button>`
          : nothing
      }
    </div>
    <ol class="queue-list">
      ${repeat(
        queue.items,
        (item) => item.id,
        (item, index) => rowOf(queue, item, index),
      )}
    </ol>`;
}

function rowOf(queue: SendQueue, item: QueueItem, index: number): TemplateResult {
  const state = queueState(queue, index);
  // Compared by id, not by position, so the confirmation stays with its message when rows move.
  const sure = confirming === item.id;
  return html`<li class="queue-item">
    <span class="queue-number">${index + 1}</span>
    <span class="grow cut" title=${clipText(item.text, 200)}>${clipText(item.text, 60) || ONLY_FILES}</span>
    ${filesOf(item)}
    <span class="queue-state ${state === '打断后立即发送' ? 'waiting' : ''}">${state}</span>
    ${action('编辑', '把这一条放回输入框改一改（从队列移除，附件需重新添加）', () => editQueueItem(item.id))}
    ${action('插队', '把这一条移到队首（当前任务不打断）', () => moveQueueItemTop(item.id), index === 0)}
    ${action(sure ? '确认打断？' : '立即', '取消当前任务，立刻发送这一条（点两次确认）', () => interrupt(item.id), false, sure)}
    ${action('删除', '从待发送队列里移除这一条', () => removeQueueItem(item.id))}
  </li>`;
}

/**
 * Stands in for the text of a message that has none, in its row and in the notice after editing.
 */
const ONLY_FILES = '（只有附件）';

/**
 * Lost files take precedence: an item with both lost and present files shows just the warning.
 */
function filesOf({ attach, lostAttach }: QueueItem): unknown {
  if (lostAttach) {
    return html`<span class="tag warn" title="刷新不保留本地文件，需要的话请重新添加">附件 ${lostAttach} 个已丢失</span>`;
  }
  return attach?.length ? html`<span class="tag">+${attach.length} 附件</span>` : nothing;
}

/**
 * A disabled button is only marked so for assistive technology; it can still take the focus, and a
 * click still calls `run`.
 */
function action(text: string, tip: string, run: () => unknown, disabled = false, warn = false): TemplateResult {
  return html`<button type="button" class="small quiet ${warn ? 'warn' : ''}" title=${tip}
    aria-label="${text}（${tip}）" aria-disabled=${disabled} @click=${run}>${text}</button>`;
}

/**
 * The first click arms the row, the second one within three seconds interrupts. A click on another
 * row arms that one instead, so two clicks on different rows never interrupt.
 */
function interrupt(id: string): void {
  const sure = confirming === id;
  setConfirming(sure ? '' : id);
  if (sure) actions.interrupt(id);
}

function setConfirming(id: string): void {
  // Without this, the timer of a row armed earlier would disarm the present one too soon: armed at
  // 0 s and another at 2 s, the second would lose its confirmation after one second.
  clearTimeout(confirmTimer);
  confirming = id;
  if (id) confirmTimer = window.setTimeout(() => setConfirming(''), CONFIRM_MS);
  renderQueue();
}

function removeQueueItem(id: string): QueueItem | undefined {
  // Disarms the row before it goes, so neither the id nor its timer outlives the message.
  if (confirming === id) setConfirming('');
  return takeQueueItem(id);
}

function editQueueItem(id: string): void {
  const item = removeQueueItem(id);
  // The message may have left the queue since the row was drawn; then what stands in the composer
  // is kept.
  if (!item) return;
  const input = $('input') as HTMLTextAreaElement;
  input.value = item.text;
  input.focus();
  if (item.plan) switchPlan(S.sessionId, true); // whoever wanted a plan before anything is done still does
  // Present files are counted first, and a count of 0 falls through to the lost ones: none present
  // and 2 lost gives 2. Either way the user has to add them again, as only the text goes back.
  const files = item.attach?.length || item.lostAttach;
  const name = clipText(item.text, 24) || ONLY_FILES;
  if (files) addNotice(`正在编辑「${name}」：附件不会跟回输入框，请重新添加（${files} 个）。`);
}
