/*
 * Draws the form for a new or an edited scheduled task, has its rule checked by the gateway and
 * saves it. The whole form lives in one object of the module, so what was typed survives a redraw.
 * fillForm, clearForm and sayInForm only change that object, and their caller has to redraw. On a
 * save, store checks the fields and the rule, sends the task and returns the fault as text, empty
 * when all went well; save handles the busy mark around it.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { live } from 'lit/directives/live.js';
import type { ScheduleCheck, ScheduleView, TaskText } from '#contracts/schedules';
import { failureText, latest } from '#kit';
import { checkRule, saveTask } from '../data/chat/schedules.ts';

const NAME_MAX = 120;
const PRESETS = ['每天 9:00', '工作日 18:00', '每 30 分钟', '每天 8:30'];
const EMPTY: TaskText = { name: '', expression: '', prompt: '' };

interface Line {
  text: string;
  tone: 'bad' | '';
}
const SILENT: Line = { text: '', tone: '' };

const form = {
  /** Of the task that is edited; empty for a new one. */
  editing: '',
  /** What was typed. It outlives whatever is done to the tasks meanwhile. */
  typed: { ...EMPTY },
  rule: SILENT,
  said: SILENT,
  busy: false,
};

interface Hands {
  redraw(): void;
  /** The tasks have changed. */
  saved(): Promise<void>;
}

export function fillForm({ id, name, expression, prompt }: ScheduleView): void {
  Object.assign(form, { editing: id, typed: { name, expression, prompt }, rule: SILENT, said: SILENT });
}

/** Makes room for a new task. With an id: only if that one was being edited. */
export function clearForm(id = form.editing): void {
  // The copy of EMPTY matters: keep writes into typed in place, so a shared object would carry the
  // old text into the next new task.
  if (id === form.editing) Object.assign(form, { editing: '', typed: { ...EMPTY }, rule: SILENT, said: SILENT });
}

export function sayInForm(text: string, tone: Line['tone'] = ''): void {
  form.said = { text, tone };
}

export function scheduleForm(hands: Hands): TemplateResult {
  const { editing, typed, rule, said, busy } = form;
  // The handlers write into the typed object of this drawing. fillForm and clearForm put a new
  // object in its place, so without a redraw after them further typing would go into the old one.
  const keep = (name: keyof TaskText) => (event: Event) => {
    typed[name] = (event.currentTarget as HTMLInputElement).value;
  };
  const cancel = () => {
    clearForm();
    hands.redraw();
  };
  // Typing doesn't redraw, so lit may have last written '' while the field holds 'abc'. Clearing
  // the form gives '' again, which lit would take for no change and leave 'abc' standing; live
  // compares with the field's real value instead.
  return html`<h3>${editing ? '编辑定时任务' : '新建定时任务'}</h3>
    <div class="card-form">
      <label for="schedName">名字</label>
      <input
        id="schedName"
        maxlength=${NAME_MAX}
        autocomplete="off"
        placeholder="例如：上班前设备巡检"
        .value=${live(typed.name)}
        @input=${keep('name')}
      >
      <label for="schedExpr">什么时候</label>
      <div>
        <div class="row">
          <input
            id="schedExpr"
            autocomplete="off"
            placeholder="每天 9:00 / 工作日 18:00 / 每 30 分钟 / 0 9 * * 1-5"
            .value=${live(typed.expression)}
            @input=${keep('expression')}
            @blur=${({ relatedTarget }: FocusEvent) => {
              // Saving looks at it too; a line that appeared now would move the button away from under the click.
              if ((relatedTarget as HTMLElement | null)?.id !== 'schedSave') void validate(hands);
            }}
          >
          <select id="schedPreset" aria-label="常用" @change=${(event: Event) => usePreset(event, hands)}>
            <option value="">常用…</option>
            ${PRESETS.map((preset) => html`<option>${preset}</option>`)}
          </select>
        </div>
        <p class="said ${rule.tone}" id="schedExprMsg" role="status">${rule.text}</p>
      </div>
      <label for="schedPrompt">提示词</label>
      <textarea
        id="schedPrompt"
        rows="3"
        placeholder="到点发给模型的话，例如：汇总今天各站点水泵的告警，写成一页报告"
        .value=${live(typed.prompt)}
        @input=${keep('prompt')}
      ></textarea>
    </div>
    <div class="card-actions">
      <button type="button" class="primary" id="schedSave" aria-busy=${busy} @click=${() => save(hands)}>
        ${editing ? '保存修改' : '新建'}
      </button>
      ${editing ? html`<button type="button" @click=${cancel}>取消编辑</button>` : nothing}
      <span class="said ${said.tone}" id="schedFormMsg" role="status">${said.text}</span>
    </div>`;
}

function usePreset(event: Event, hands: Hands): void {
  const select = event.currentTarget as HTMLSelectElement;
  if (select.value) form.typed.expression = select.value;
  // Back to the first option, so that choosing the same preset again is a change and fires the
  // event.
  select.value = '';
  void validate(hands);
}

const newest = latest();

/** Says what the gateway makes of the rule. False when it can't be used, or can't be checked. */
async function validate({ redraw }: Hands): Promise<boolean> {
  const signal = newest();
  const rule = form.typed.expression.trim();
  const reply = rule ? await checkRule(rule, signal) : null;
  // An outdated check leaves the line alone, so its verdict can't replace that of a later one; for
  // the caller it counts as not usable.
  if (signal.aborted) return false;
  if (!reply) form.rule = SILENT;
  else if (reply.ok) form.rule = verdictOf(reply.data);
  else form.rule = { text: reply.status === 0 ? '本机网关不可达' : '校验失败，稍后再试', tone: 'bad' };
  redraw();
  // The first ok says that the gateway answered, the second that it accepts the rule. An empty
  // rule isn't sent: it clears the line and gives false.
  return reply?.ok === true && reply.data.ok;
}

function verdictOf(check: ScheduleCheck): Line {
  if (check.ok) return { text: `认了：${check.label}${check.nextText ? ` · 下次 ${check.nextText}` : ''}`, tone: '' };
  const examples = check.examples.slice(0, 2).join('；');
  // Without examples the empty string is added, so their label is left out too.
  return { text: check.message + (examples && `　例如：${examples}`), tone: 'bad' };
}

async function save(hands: Hands): Promise<void> {
  if (form.busy) return;
  form.busy = true; // before anything waits: a double click is one task
  form.said = SILENT;
  hands.redraw();
  const fault = await store(hands);
  form.busy = false;
  if (fault) sayInForm(fault, 'bad');
  hands.redraw();
}

/** Gives what is wrong; the form then stays as it is. */
async function store(hands: Hands): Promise<string> {
  // Taken before clearForm empties the form: the message at the end still has to know whether a
  // task was edited or new.
  const { editing, typed } = form;
  const task = { name: typed.name.trim(), expression: typed.expression.trim(), prompt: typed.prompt.trim() };
  if (!task.name) return '先起个名字';
  if (!task.expression) return '写清什么时候跑（例如 每天 9:00）';
  if (!task.prompt) return '写清到点让模型做什么';
  // Checked here even if the field was checked before, because the text may have changed since and
  // leaving it for the save button skips the check.
  if (!(await validate(hands))) return '先修好"什么时候"这一行';
  const reply = await saveTask(editing, task);
  if (!reply.ok) {
    // A message in the refusal's body goes before the general text.
    const { message = '' } = (reply.data ?? {}) as { message?: string };
    return message || failureText(reply, '保存失败', '本机网关不可达，稍后再试');
  }
  clearForm();
  await hands.saved();
  // Has to come after clearForm, which wipes the message; save then redraws and shows it.
  sayInForm(editing ? '已保存。' : '已新建：回到对话页就会按计划执行。');
  return '';
}
