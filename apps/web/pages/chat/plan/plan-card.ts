import { html, nothing, render, type TemplateResult } from 'lit';
import { $, md } from '../messages/index.ts';

/** `replay` stands in the history: what became of it is told by the messages after it. */
type PlanState = 'fresh' | 'replay' | 'executed' | 'cancelled';
type PlanAction = 'run' | 'edit' | 'cancel' | 'toggle';

export const PLAN_STATES: Record<PlanState, string> = {
  fresh: '待确认 · 未执行',
  replay: '历史计划 · 未执行',
  executed: '已按计划执行',
  cancelled: '已取消 · 未执行',
};

const FOOT: Record<PlanState, string> = {
  fresh: '点「按此执行」我才动手；「改一改」会把计划放回输入框再发一次（仍是出计划）。',
  replay: '这是历史里的计划；点「按此执行」会新开一轮，按它来做。',
  executed: '执行过程在上面的新一轮里；「查看计划」可以再打开这份计划。',
  cancelled: '已取消（只在本次页面生效）；要再做请重新描述任务，或点「改一改」改这份计划。',
};
const FOOT_EDITED = '已放回输入框：改完再发，仍是「出计划」（不会直接动手）。';

interface Plan {
  text: string;
  state: PlanState;
  foot: string;
  /** The plan itself can be read. */
  open: boolean;
}

/** The plans of the cards on the page, by their element. */
const PLANS = new WeakMap<HTMLElement, Plan>();

type PlanExecutor = (plan: string, card: HTMLElement) => unknown;
let executor: PlanExecutor | undefined;

/** Says what carries out a plan: sending is no matter of the cards. */
export function setPlanExecutor(run: PlanExecutor | undefined): void {
  executor = typeof run === 'function' ? run : undefined;
}

/** Shows an answer as a plan to be approved. A bubble has one plan. */
export function mountPlanCard(bubble: HTMLElement | null, text: string, replay = false): HTMLElement | null {
  if (!bubble) return null;
  const state = replay ? 'replay' : 'fresh';
  const card = document.createElement('section');
  card.className = 'plan-card';
  card.role = 'group';
  card.ariaLabel = '执行计划';
  PLANS.set(card, { text, state, foot: FOOT[state], open: true });
  draw(card);
  bubble.querySelector('.plan-card')?.remove();
  const answer = bubble.querySelector<HTMLElement>('.body');
  bubble.insertBefore(card, answer);
  if (answer) answer.hidden = true;
  return card;
}

export function planTextOf(card: HTMLElement): string {
  return PLANS.get(card)?.text ?? '';
}

function change(card: HTMLElement, changes: Partial<Plan>): true {
  Object.assign(PLANS.get(card)!, changes);
  draw(card);
  return true;
}

/** Folds a plan that is being carried out. One that was settled before stays as it is. */
export function markPlanExecuted(card: HTMLElement): boolean {
  const state = PLANS.get(card)?.state;
  const waits = state === 'fresh' || state === 'replay';
  return waits && change(card, { state: 'executed', foot: FOOT.executed, open: false });
}

/** Folds every plan that still waits, and gives how many: what runs now may be any of them. */
export function markAllPlanExecuted(root: ParentNode = document): number {
  return [...root.querySelectorAll<HTMLElement>('.plan-card')].filter(markPlanExecuted).length;
}

export function cancelPlan(card: HTMLElement): boolean {
  const state = PLANS.get(card)?.state;
  if (!state || state === 'executed') return false;
  return change(card, { state: 'cancelled', foot: FOOT.cancelled });
}

/** Puts the plan into the composer, in place of what stands there. */
export function editPlan(card: HTMLElement): boolean {
  const text = planTextOf(card).trim();
  const input = $('input') as HTMLTextAreaElement | null;
  if (!text || !input) return false;
  input.value = text;
  input.focus();
  return change(card, { foot: FOOT_EDITED });
}

export function togglePlanFold(card: HTMLElement): boolean {
  const plan = PLANS.get(card);
  return plan !== undefined && change(card, { open: !plan.open });
}

function runPlan(card: HTMLElement): boolean {
  const text = planTextOf(card).trim();
  if (!text || !executor || PLANS.get(card)?.state === 'cancelled') return false;
  executor(text, card);
  return true;
}

/** Does what a card's button asks for; false when that cannot be. */
export function applyPlanAction(action: PlanAction, card: HTMLElement): boolean {
  const actions = { run: runPlan, edit: editPlan, cancel: cancelPlan, toggle: togglePlanFold };
  return Object.hasOwn(actions, action) && actions[action](card);
}

function draw(card: HTMLElement): void {
  const plan = PLANS.get(card)!;
  card.dataset.planState = plan.state;
  render(
    planCardHtml(plan, (action) => applyPlanAction(action, card)),
    card,
  );
}

function planCardHtml({ text, state, foot, open }: Plan, act: (action: PlanAction) => void): TemplateResult {
  const button = (action: PlanAction, label: string, look = '') =>
    html`<button type="button" class="small ${look}" @click=${() => act(action)}>${label}</button>`;
  return html`<header>
      <span aria-hidden="true">▤</span><b>执行计划</b>
      <span class="tag ${state === 'fresh' ? 'warn' : ''}">${PLAN_STATES[state]}</span>
    </header>
    ${
      state === 'executed'
        ? html`<div class="plan-fold">
          <span>已按计划执行</span>
          <button type="button" class="small quiet" aria-expanded=${open} @click=${() => act('toggle')}>
            ${open ? '收起计划' : '查看计划'}
          </button>
        </div>`
        : nothing
    }
    <div class="plan-body" ?hidden=${!open}>${md(text)}</div>
    <div class="plan-actions" ?hidden=${state === 'executed'}>
      ${state === 'cancelled' ? nothing : button('run', '按此执行', 'primary')}
      ${state === 'replay' ? nothing : button('edit', '改一改')}
      ${state === 'fresh' ? button('cancel', '取消', 'quiet') : nothing}
    </div>
    <p class="hint">${foot}</p>`;
}
