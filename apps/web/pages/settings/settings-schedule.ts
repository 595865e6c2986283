/*
 * Shows the scheduled tasks with their buttons, and the form for a new or edited one below them.
 * `loadSchedules` puts each reply into `card` and redraws; `draw` picks one of the states from it.
 * A row's button sends its request, reloads the list if needed and reports through the form's
 * message line. Since the form is part of the same drawing, whatever changes it must be followed
 * by `redraw`.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { ScheduleView } from '#contracts/schedules';
import { mount, type Reply, whileBusy } from '#kit';
import { $ } from '../client/index.ts';
import { deleteTask, enableTask, runTaskNow, scheduleList } from '../data/chat/schedules.ts';
import { clearForm, fillForm, sayInForm, scheduleForm } from './schedule-form.ts';

/**
 * All that `draw` reads apart from the form's own state. A text in `unavailable` takes the place
 * of the whole list, so old `items` may stay in here after a failed read without being shown.
 */
const card = {
  loaded: false,
  /** Scheduled tasks are switched on among the built-in abilities. */
  enabled: true,
  items: [] as ScheduleView[],
  damage: '',
  unavailable: '',
};
/**
 * Does nothing until `startSchedules` has mounted the box, so that `loadSchedules`, which is
 * exported, can be called before that.
 */
let redraw = () => {};

/** The scheduled tasks. They run in the chat page, so nothing here says that one runs at once. */
export function startSchedules(): void {
  redraw = mount($('schedBox'), draw);
  void loadSchedules();
}

export async function loadSchedules(): Promise<void> {
  const reply = await scheduleList();
  card.loaded = reply.ok;
  if (reply.ok) {
    const { enabled, items, damage = '' } = reply.data;
    // Only an explicit `false` counts as switched off; a reply without the field leaves the tasks
    // on. Emptying `unavailable` is what brings the list back after a successful retry.
    Object.assign(card, { enabled: enabled !== false, items, damage, unavailable: '' });
  } else if (reply.status === 0) {
    card.unavailable = '读不到本机网关。定时任务只在桌面客户端里可用。';
  } else {
    card.unavailable = reply.message || `读取定时任务失败（HTTP ${reply.status}）`;
  }
  redraw();
}

function draw(): unknown {
  // Must be asked before `loaded`: a failed read leaves that false, and the page would say that it
  // is loading for good.
  if (card.unavailable) {
    return html`<div class="page-state" data-state="failed" role="alert">
      <p><b>定时任务暂时读不到</b></p>
      <p class="hint">${card.unavailable}</p>
      <button type="button" @click=${whileBusy(loadSchedules)}>重试</button>
    </div>`;
  }
  if (!card.loaded) return html`<p class="hint">加载中…</p>`;
  if (!card.enabled) return html`<p class="notice">定时任务已在「内置能力」里关闭。打开后这里才能新建与执行。</p>`;
  // Rows are keyed by the task's id, so that after a reload each row's elements stay with their
  // task even when others came or went before it. The form gets `loadSchedules` to call once it
  // has saved.
  return html`${card.damage ? html`<p class="notice warn">${card.damage}</p>` : nothing}
    ${
      card.items.length
        ? html`<ul class="tasks">${repeat(card.items, ({ id }) => id, row)}</ul>`
        : html`<p class="hint">还没有定时任务。下面填一个：名字 + 什么时候 + 到点让模型做什么。</p>`
    }
    ${scheduleForm({ redraw, saved: loadSchedules })}
    <p class="hint">
      调度器在<b>本机网关</b>里跑，只在客户端开着（对话页有窗口）时执行；关掉客户端期间到点的任务，下次打开会补跑最近一次并在会话里说明。支持五段 cron（分 时 日 月 周）与「每天 9:00」「每 30 分钟」「工作日 18:00」。
    </p>`;
}

function row(task: ScheduleView): TemplateResult {
  const { id, name, label, expression, timezone, enabled, nextText } = task;
  return html`<li>
    <div class="grow">
      <b>${name}</b> ${enabled ? nothing : html`<span class="tag">停用</span>`}
      <p>${label || expression}<span class="muted">（${timezone}）</span></p>
      <p class="hint">下次 ${nextText || '—'} · ${statusText(task)}</p>
    </div>
    <div class="row">
      <button type="button" class="small" title="马上跑一轮（回到对话页执行）" @click=${whileBusy(() => runNow(id))}>立即跑</button>
      <button type="button" class="small" @click=${() => edit(task)}>编辑</button>
      <button type="button" class="small" @click=${whileBusy(() => enable(id, !enabled))}>${enabled ? '停用' : '启用'}</button>
      <button type="button" class="small danger" @click=${whileBusy(() => remove(id))}>删除</button>
    </div>
  </li>`;
}

function statusText({ enabled, lastStatus }: ScheduleView): string {
  // Being switched off goes before the last result, so a stopped task that failed earlier does not
  // read as failing.
  if (!enabled) return '已停用';
  const texts = {
    ok: '上次：成功',
    failed: '上次：失败',
    missed: '上次：错过了（已记为补跑）',
    pending: '上次：已排队',
  };
  // No last status means that the task has not run yet.
  return lastStatus ? texts[lastStatus] : '还没跑过';
}

function edit(task: ScheduleView): void {
  fillForm(task);
  redraw();
}

async function runNow(id: string): Promise<void> {
  const reply = await runTaskNow(id);
  // Reloads whether or not the task was queued, and before the message is set; the `redraw` at the
  // end then brings the message onto the page.
  await loadSchedules();
  if (reply.ok) sayInForm('已排队：回到对话页会立刻跑一轮');
  else sayInForm(reasonOf(reply, '排队失败'), 'bad');
  redraw();
}

async function enable(id: string, enabled: boolean): Promise<void> {
  await change(enableTask(id, enabled), '切换失败');
}

async function remove(id: string): Promise<void> {
  // The form is cleared only once the task is really gone. `change` has already redrawn by then,
  // so the cleared form needs a drawing of its own.
  if (await change(deleteTask(id), '删除失败')) clearForm(id);
  redraw();
}

/**
 * Takes a request that is already under way and settles what follows: a reload on success, the
 * reason in the form on failure. The result tells the caller whether it may go on.
 */
async function change(asked: Promise<Reply<unknown>>, fault: string): Promise<boolean> {
  const reply = await asked;
  if (reply.ok) await loadSchedules();
  else sayInForm(reasonOf(reply, fault), 'bad');
  redraw();
  return reply.ok;
}

function reasonOf({ status, message }: Reply<unknown>, fault: string): string {
  // Status 0 means that no HTTP answer came, so its message is passed over for the caller's own
  // text. A 500 with the message `busy` gives `busy`; a 500 with an empty message gives `fault`.
  return (status !== 0 && message) || fault;
}
