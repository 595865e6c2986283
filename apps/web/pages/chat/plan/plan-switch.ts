import { store } from '#kit';
import { S, sessionKey } from '../chat-state.ts';
import { $ } from '../messages/index.ts';
import { onPlanEdit } from '../messages/plan/plan-card.ts';

export const PLAN_KEY_PREFIX = 'davudov.plan.';
export const PLAN_PLACEHOLDER = '描述任务，我先给计划';
export const PLAN_SEND_LABEL = '出计划';

const CHIP = {
  on: { label: '先看计划：开', title: '先看计划：已开（本会话）——这一轮只出计划，确认后才动手' },
  off: { label: '先看计划', title: '先看计划：先只出计划，确认后才动手（本会话有效）' },
};

export function planKey(sessionId = ''): string {
  return PLAN_KEY_PREFIX + sessionKey(sessionId.trim());
}

/** Whether the session's messages ask for a plan before anything is done, as the browser keeps it. */
export function planEnabled(sessionId: string): boolean {
  return store.get(planKey(sessionId)) === '1';
}

/** Turns the page's switch. False when the browser did not keep it; then the switch stays as it was. */
export function writePlanFlag(sessionId: string, on: boolean): boolean {
  const kept = store.set(planKey(sessionId), on ? '1' : '0');
  if (kept) S.chosen.plan = on;
  return kept;
}

/** Turns the switch and shows it. */
export function switchPlan(sessionId: string, on: boolean): boolean {
  writePlanFlag(sessionId, on);
  return syncPlanComposer();
}

/** The session got another name: the choice that the composer shows goes along. */
export function migratePlanFlag(from: string, to: string): boolean {
  const moved = planKey(from) !== planKey(to) && writePlanFlag(to, S.chosen.plan);
  if (moved) store.remove(planKey(from));
  return moved;
}

/** The composer's own words, as they were before a plan was asked for. */
const usual = { placeholder: '', send: '' };

/** Shows on the composer whether the session plans first, and tells it. */
export function syncPlanComposer(): boolean {
  const input = $('input') as HTMLTextAreaElement | null;
  const send = $('send');
  rememberDefaults(input?.placeholder, send?.textContent.trim());
  const on = S.chosen.plan;
  const { label, title } = on ? CHIP.on : CHIP.off;
  const chip = $('planChip');
  if (chip) Object.assign(chip, { title, ariaPressed: String(on) });
  $('planChipLabel')?.replaceChildren(label);
  if (input) input.placeholder = on ? PLAN_PLACEHOLDER : usual.placeholder || input.placeholder;
  send?.replaceChildren(on ? PLAN_SEND_LABEL : usual.send || '发送');
  return on;
}

function rememberDefaults(placeholder = '', send = ''): void {
  if (placeholder !== PLAN_PLACEHOLDER) usual.placeholder = placeholder || usual.placeholder;
  if (send !== PLAN_SEND_LABEL) usual.send = send || usual.send;
}

export function initPlanSwitch(sessionId: () => string): void {
  $('planChip')?.addEventListener('click', () => switchPlan(sessionId(), !S.chosen.plan));
  onPlanEdit(() => switchPlan(sessionId(), true));
}
