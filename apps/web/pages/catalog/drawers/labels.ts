/*
 * Puts raw catalogue values into the Chinese words that people read, as coloured tags or plain
 * text. Each function works from its argument alone and has a wording for values it doesn't know.
 */
import type { CellState, DeviceProperty } from '#contracts/catalog';
import { statusTag } from '#kit';

/** So many rows can be looked through at a glance. */
export const FEW = 12;

export function onlineTag(online: unknown) {
  return online ? statusTag('ok', '在线') : statusTag('warn', '离线');
}

/** A value as people read it: by its name where it has one. */
export function enumLabel({ value, enumItems }: Pick<DeviceProperty, 'value'> & Partial<DeviceProperty>): unknown {
  // Zero and false are real values and go on to the steps below.
  if (value === undefined || value === null || value === '') return '—';
  // Both sides are compared as strings, so a value of 1 finds an item whose code is '1'.
  const item = enumItems?.find(({ value: own, code, id }) => String(own ?? code ?? id) === String(value));
  if (item) return item.name ?? item.label ?? item.text ?? value;
  if (typeof value === 'boolean') return value ? '是' : '否';
  return typeof value === 'object' ? JSON.stringify(value) : value;
}

export function rwLabel(flag: unknown): string {
  // 'READ_WRITE' gives 读写 and 'write' 只写; a missing flag counts as read-only.
  const text = String(flag ?? '').toLowerCase();
  if (!text.includes('write')) return '只读';
  return text.includes('read') ? '读写' : '只写';
}

export function stateLabel(state: CellState) {
  if (state === 'connected') return statusTag('ok', '已接入');
  return state === 'na' ? statusTag('plain', '不涉及') : statusTag('warn', '未接入（置灰）');
}

const STATES: Record<string, string> = { connected: '已接入', na: '不涉及' };

export function stateText(state: CellState): string {
  return STATES[state] ?? '未接入';
}
