import { cutPoints, isAbsent } from '#common';
import type { FieldFault } from './chat/turn/field-fault.ts';

/** Stands before a stored answer that is a plan. Pages never see it: the replay turns it into a field. */
const PLAN_MARK = '<!--davudov-plan-->';
const MARKED = new RegExp(`^\\uFEFF?\\s*${PLAN_MARK}(?:\\r?\\n)?`);

export const PLAN_CONTEXT_MAX = 8000;
const PLAN_APPROVED_HEAD = '已批准的计划（原文）：';
const PLAN_APPROVED_TAIL = '请按此执行；偏离计划要先说明。';

/** An empty answer gets no mark: it makes no plan card. */
export function markPlan(text: string): string {
  return text && PLAN_MARK + text;
}

export function isPlanMarked(text: string): boolean {
  return MARKED.test(text);
}

export function splitPlan(text: string): { plan: boolean; text: string } {
  return { plan: isPlanMarked(text), text: text.replace(MARKED, '') };
}

/** Anything but a clear yes or no is refused: a page that asked for a plan must never get a turn that uses tools. */
export function normalizePlanFlag(value: unknown): { plan: boolean } | FieldFault {
  if (isAbsent(value)) return { plan: false };
  return typeof value === 'boolean' ? { plan: value } : { error: 'bad_plan', message: 'plan 只接受 true / false' };
}

export function normalizePlanContext(value: unknown): { text: string; truncated: boolean } | FieldFault {
  const given = value ?? '';
  if (typeof given !== 'string') return { error: 'bad_plan_context', message: 'planContext 必须是字符串' };
  const text = cutPoints(given, PLAN_CONTEXT_MAX);
  return { text, truncated: text !== given };
}

/** Whether a turn carries out a plan that the user has approved. */
export function isPlanExecution({ plan, planContext }: { plan?: unknown; planContext?: string }): boolean {
  return plan !== true && Boolean(planContext?.trim());
}

/** Puts the plan that the user approved before the prompt. */
export function buildPlanAskMessage(message: string, planContext: string): string {
  const plan = planContext.trim();
  return plan ? [PLAN_APPROVED_HEAD, plan, PLAN_APPROVED_TAIL, '', message].join('\n') : message;
}
