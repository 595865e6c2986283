/*
 * Holds the form for a new goal or a changed one, which the goal bar draws while `goalForm.open`
 * is set. `submit` reads the fields and passes them to `createGoal` or `editGoal`. Both close the
 * form only after the gateway has accepted, so a refusal leaves the typed text in place. A new
 * goal that is active also gets its first round queued.
 */
import { html, type TemplateResult } from 'lit';
import type { GoalText, GoalView } from '#contracts/goals';
import { changeGoal, setGoal } from '../../data/chat/goals.ts';
import { S } from '../chat-state.ts';
import { $, addNotice } from '../messages/index.ts';
import { accepted, goalState, queueRound, renderGoalBar } from './goal-state.ts';

const TEXT_MAX = 500;

/** The form takes the bar's place. Whatever happens to the goal meanwhile, it keeps what is typed. */
export const goalForm = {
  open: false,
  /** The goal that is changed; a new one is made without. */
  edited: undefined as GoalView | undefined,
  sending: false,
};

export function openGoalDialog(edited?: GoalView): void {
  Object.assign(goalForm, { open: true, edited, sending: false });
  renderGoalBar();
  // The fields exist only once the bar has been redrawn, so the focus waits for the next frame. It
  // goes to the first input, the objective.
  requestAnimationFrame(() => $('goalBar')?.querySelector('input')?.focus());
}

function closeForm(): void {
  goalForm.open = false;
  renderGoalBar();
}

export function formHtml(): TemplateResult {
  const { edited } = goalForm;
  const { max, default: usual } = goalState.limits;
  // With `novalidate` the browser holds nothing back, so `submit` itself says that the objective
  // is missing.
  return html`<form class="goal-form" novalidate @submit=${submit} @keydown=${leave}>
    <label class="field">目标（一句话）
      <input name="objective" maxlength=${TEXT_MAX} value=${edited?.objective ?? ''}
        placeholder="例如：把设备巡检报告补全并导出成 xlsx" />
    </label>
    <label class="field">验收条件（一句话）
      <input name="acceptance" maxlength=${TEXT_MAX} value=${edited?.acceptance ?? ''}
        placeholder="例如：报告含 3 个站点的水泵数据，文件能打开" />
    </label>
    <div class="goal-foot">
      <label>最大轮数 <input name="maxRounds" type="number" min="1" max=${max} step="1"
        value=${edited?.maxRounds ?? usual} /></label>
      <button class="primary small">${edited ? '保存' : '开始'}</button>
      <button type="button" class="small" @click=${closeForm}>取消</button>
      <span class="hint">每轮结束后模型会给出「目标状态」，没完成就自动接着跑下一轮；暂停只停自动续轮。</span>
    </div>
  </form>`;
}

function leave(event: KeyboardEvent): void {
  if (event.key !== 'Escape') return;
  event.preventDefault();
  closeForm();
}

async function submit(event: SubmitEvent): Promise<void> {
  event.preventDefault();
  // Pressing Enter again while the first request is on its way would otherwise send the goal
  // twice.
  if (goalForm.sending) return;
  const sid = S.sessionId;
  // The form has to be read before the first await, since `currentTarget` is null once the event
  // has been dispatched.
  const goal = typedIn(event.currentTarget as HTMLFormElement);
  if (!sid) return void addNotice('先发一条消息把这个会话建起来，再设目标。');
  if (!goal.objective) return void addNotice('目标不能为空：写一句「要达成什么」。');
  goalForm.sending = true;
  await (goalForm.edited ? editGoal(sid, goal) : createGoal(sid, goal));
  goalForm.sending = false;
}

function typedIn(form: HTMLFormElement): GoalText {
  const data = new FormData(form);
  const text = (name: string) => String(data.get(name) ?? '').trim();
  return {
    objective: text('objective'),
    acceptance: text('acceptance'),
    maxRounds: Number(text('maxRounds') || goalState.limits.default),
  };
}

async function createGoal(sid: string, text: GoalText): Promise<void> {
  if (!accepted(sid, await setGoal(sid, text), '目标保存失败')) return;
  closeForm();
  const { goal } = goalState;
  // `accepted` has put the gateway's goal into `goalState`. Unless it is active, no round may be
  // queued for it.
  if (goal?.status !== 'active') return;
  addNotice(`目标已建立：第 0/${goal.maxRounds} 轮。下一轮回答结束时会自动判断要不要继续。`);
  if (!(await queueRound(goal))) addNotice('目标已建立；点「继续」就会开始第 1 轮。');
}

/**
 * Queues nothing. A round that waits already is rewritten by `renewRound` when its prompt no
 * longer fits the goal.
 */
async function editGoal(sid: string, text: GoalText): Promise<void> {
  if (!accepted(sid, await changeGoal(sid, 'edit', text), '目标修改失败')) return;
  closeForm();
  addNotice('目标已更新。');
}
