/*
 * Draws the bar above the conversation, with the session's goal or with the form in its place, and
 * carries out its buttons. `act` sends a change to the gateway, and `accepted` puts the answer
 * into `goalState`, which redraws the bar through the function that `mountGoalBar` registered.
 * Resuming takes one step more: the next round also has to find a place in the queue.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { GoalStatus, GoalView } from '#contracts/goals';
import { mount } from '#kit';
import { changeGoal } from '../../data/chat/goals.ts';
import { refocus } from '../controls/refocus.ts';
import { $, addNotice } from '../messages/index.ts';
import { currentQueue, onQueueChange, unpauseQueue } from '../queue/queue.ts';
import { formHtml, goalForm, openGoalDialog } from './goal-form.ts';
import { sayLimit } from './goal-rounds.ts';
import { accepted, goalState, goesOnHere, onGoalChange, queueRound, renderGoalBar } from './goal-state.ts';

export const STATUS_TEXT: Record<GoalStatus, string> = {
  active: '进行中',
  paused: '已暂停',
  completed: '已完成',
  abandoned: '已放弃',
};

/** An action is on its way to the gateway; a second click means nothing new. */
let acting = false;

export function mountGoalBar(): void {
  const bar = $('goalBar');
  if (!bar) return;
  const draw = () => {
    bar.hidden = false;
    bar.classList.toggle('empty-goal', !goalState.goal && !goalForm.open);
    queueMicrotask(refocus); // the pressed button may be gone
    return goalForm.open ? formHtml() : goalBarHtml(goalState.goal);
  };
  const redraw = mount(bar, draw);
  // `onGoalChange` holds a single function, so a second caller would take the bar's place and
  // leave it standing.
  onGoalChange(redraw);
  onQueueChange(redraw); // whether the goal stands still
}

function goalBarHtml(goal: GoalView | null): TemplateResult {
  if (!goal) {
    return html`<button type="button" class="small quiet" title="给这个会话设一个多轮目标" @click=${() => openGoalDialog()}>
      ＋ 新建目标
    </button>`;
  }
  const { objective, round, maxRounds, status, limitReached } = goal;
  const open = status === 'active' || status === 'paused';
  // Round 2 of at most 5 reads `2/5`; when `maxRounds` is 0 the round stands alone.
  return html`<b class="goal-flag">目标</b>
    <span class="goal-text cut" title=${objective}>${objective}</span>
    <span class="goal-round">第 ${maxRounds ? `${round}/${maxRounds}` : round} 轮</span>
    <span class="tag ${status === 'completed' ? 'ok' : status === 'active' ? 'on' : ''}">
      ${STATUS_TEXT[status] ?? status}${limitReached ? ' · 已到轮数上限' : nothing}
    </span>
    ${status === 'active' ? button('暂停', pause) : nothing} ${canGoOn(goal) ? button('继续', resume) : nothing}
    ${open ? html`${button('改', () => openGoalDialog(goal))} ${button('放弃', abandon, 'danger')}` : nothing}
    ${open ? nothing : button('新建目标', () => openGoalDialog())}`;
}

function button(text: string, run: () => unknown, look = ''): TemplateResult {
  return html`<button type="button" class="small quiet ${look}" @click=${run}>${text}</button>`;
}

/** A goal also stands still when a turn was stopped or has failed, or when the queue took no further round. */
function canGoOn(goal: GoalView): boolean {
  if (goal.status === 'paused' || goal.limitReached) return true;
  // While a turn runs, a round is being noted or one waits in the queue, the goal moves by itself
  // and needs no button.
  return goal.canContinue && !goesOnHere();
}

/**
 * False for a click that came while another action was under way, and for a refusal. `accepted`
 * has already told the user of the refusal, so the callers add nothing.
 */
async function act(action: 'pause' | 'resume' | 'abandon'): Promise<boolean> {
  const sid = goalState.sid;
  if (acting || !sid) return false;
  acting = true;
  const reply = await changeGoal(sid, action);
  acting = false;
  return accepted(sid, reply, '操作失败');
}

async function pause(): Promise<void> {
  if (await act('pause')) addNotice('目标已暂停：不会再自动续轮（正在跑的这一轮会跑完）。');
}

async function abandon(): Promise<void> {
  if (await act('abandon')) addNotice('目标已放弃（历史与轮次记录还留在会话里）。');
}

async function resume(): Promise<void> {
  // A goal that can continue, such as one whose turn was stopped, needs no change at the gateway
  // and goes straight to the queue.
  if (!goalState.goal?.canContinue && !(await act('resume'))) return;
  // Read again, because `act` may have replaced the goal, and the next prompt is built from its
  // round.
  const { goal } = goalState;
  if (!goal) return;
  if (!goal.canContinue) return sayLimit(goal.maxRounds); // there are no more rounds to give
  addNotice('目标已继续。');
  if (currentQueue().items.length === 0) unpauseQueue(); // nothing waits that the user held back
  // `queueRound` is also true when a round waits already or another tab has the goal, so this
  // notice is for a queue that took nothing.
  if (!(await queueRound(goal))) addNotice('待发送队列还在暂停：点队列托盘上的「继续队列」就会开始跑。');
  // A queued round changes the answer of `goesOnHere`, and with it whether the continue button is
  // shown.
  renderGoalBar();
}
