/*
 * Turns the service's codes and times into the tags and texts of the page. Codes are looked up in
 * lower case, and those that the tables lack get a fallback.
 */
import type { TemplateResult } from 'lit';
import { dayAndTime, statusTag, type Tone } from '#kit';

type Word = readonly [tone: Tone, label: string];

const VM_STATUS: Record<string, Word> = {
  running: ['ok', '运行中'],
  stopped: ['plain', '已停止'],
  starting: ['warn', '启动中'],
  pending: ['warn', '启动中'],
};

export function vmStatus(status: string | undefined): TemplateResult {
  // An unknown status stands out as bad, in the service's own spelling.
  return statusTag(...(VM_STATUS[status?.toLowerCase() ?? ''] ?? ['bad', status || '未知']));
}

const SEVERITY: Record<string, Tone> = {
  critical: 'bad',
  high: 'bad',
  bad: 'bad',
  warning: 'warn',
  warn: 'warn',
  medium: 'warn',
  info: 'info',
  low: 'info',
};

export function severityTag(severity: string | undefined): TemplateResult {
  return statusTag(SEVERITY[severity?.toLowerCase() ?? ''] ?? 'plain', severity || '—');
}

const ALERT_STATUS: Record<string, Word> = { resolved: ['ok', '已恢复'], acked: ['warn', '已确认'] };

export function alertStatus(status: string | undefined): TemplateResult {
  // Whatever is neither resolved nor acknowledged, a missing status included, counts as still
  // alerting.
  return statusTag(...(ALERT_STATUS[status?.toLowerCase() ?? ''] ?? ['bad', '告警中']));
}

export function onlineTag(online: boolean, offline: Tone): TemplateResult {
  return statusTag(online ? 'ok' : offline, online ? '在线' : '离线');
}

/** A time as every page writes it; what is none stays as it is. */
export function timeText(time: string | number | null | undefined): string {
  const text = dayAndTime(time);
  // Only a falsy time keeps the dash; other text that can't be read as a time is shown unchanged.
  return text === '—' && time ? String(time) : text;
}

export function msText(ms: unknown): string {
  // Number.isFinite converts nothing: 0 gives '0 ms', but the string '12' gives a dash.
  return Number.isFinite(ms) ? `${ms} ms` : '—';
}
