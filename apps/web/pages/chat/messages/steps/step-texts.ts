import { cutUnits } from '#common/text';
import { twoDigits } from '#kit';

/** What each tool does, as a step of the list. */
export const STEP_LABEL: Record<string, string> = {
  device_list: '查看设备',
  device_get_properties: '读取实时数据',
  device_get_attributes: '读取设备参数',
  device_get_operation_status: '查询运行状态',
  device_set_property: '提交操作',
  pwsh: '运行命令',
  read: '读取文件',
  write: '写入文件',
  edit: '修改文件',
  ls: '查看目录',
  grep: '检索内容',
  web_search: '联网检索',
  web_fetch: '打开网页',
  todo_write: '整理步骤',
};

/** The same while it runs. */
export const STEP_VERB: Record<string, string> = {
  ...STEP_LABEL,
  device_list: '查看有哪些设备',
  device_get_properties: '读取设备实时数据',
  device_get_operation_status: '查询设备运行状态',
  device_set_property: '提交操作（需审批）',
};

export function stepLabel(tool: string): string {
  return Object.hasOwn(STEP_LABEL, tool) ? STEP_LABEL[tool]! : '执行操作';
}

export function stepText(tool: string): string {
  return Object.hasOwn(STEP_VERB, tool) ? STEP_VERB[tool]! : '执行操作';
}

/** A value as it may be shown and copied: JSON laid out, secrets and the user's folder masked. */
export function displayOf(value: unknown): string {
  return redact(pretty(textOf(value))); // masked last, since a mask can spoil the JSON
}

/** In this order: a bearer token goes as one piece, before a rule for keys sees a part of it. */
const REDACT_RULES: [RegExp, string][] = [
  [/\bBearer\s+\S+/gi, '***'],
  [/qzkey_[\w-]+/g, '***'],
  [/(?<![A-Za-z0-9])sk-[\w-]{8,}/g, '***'],
  [/[A-Za-z]:\\{1,2}Users\\{1,2}[^\\\s"']+/g, '~'],
];

export function redact(text: string): string {
  return REDACT_RULES.reduce((masked, [secret, mask]) => masked.replace(secret, mask), text);
}

/** A value as text; a record as JSON. */
export function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value === null || value === undefined) return '';
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

function pretty(text: string): string {
  const trimmed = text.trim();
  if (!/^(?:\{.*\}|\[.*\])$/s.test(trimmed)) return trimmed;
  try {
    return JSON.stringify(JSON.parse(trimmed), null, 2);
  } catch {
    return trimmed;
  }
}

/** Duration of a step: `820ms`, `1.2s`, `1m02s`. */
export function fmtMs(ms: number): string {
  const whole = Math.max(0, Math.round(ms) || 0);
  if (whole < 1000) return `${whole}ms`;
  if (whole < 60_000) return `${(Math.round(whole / 100) / 10).toFixed(1)}s`;
  const seconds = Math.round(whole / 1000);
  return `${Math.floor(seconds / 60)}m${twoDigits(seconds % 60)}s`;
}

/** Elapsed time of a turn: `12 秒`, `1 分 05 秒`. */
export function elapsedText(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000) || 0);
  return seconds < 60 ? `${seconds} 秒` : `${Math.floor(seconds / 60)} 分 ${twoDigits(seconds % 60)} 秒`;
}

export const FOLD_CHARS = 600;
const LEAST_FOLD = 20;

/** The part of a long text that is shown until the reader asks for the rest. */
export function clip(text: string, limit = FOLD_CHARS): { show: string; more: boolean; total: number } {
  const show = cutUnits(text, Math.max(LEAST_FOLD, limit), '…');
  return { show, more: show !== text, total: text.length };
}
