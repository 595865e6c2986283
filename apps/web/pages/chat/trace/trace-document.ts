import { asRecord, numberOf, parseJson, recordsIn, textOf } from '#common/text';
import { clockTime, dayAndTime, saveFile } from '#kit';

const SESSION_MAX = 40;
interface TraceAbout {
  title?: string;
  sessionId?: string;
  /** Milliseconds since 1970; now when absent. */
  at?: number;
}

/** `trace-session-1a2b-20260320-0905.md`. */
export function traceFileName(sessionId = '', at: number | Date = Date.now()): string {
  const time = Number(at) || Date.now();
  const session = sessionId.replace(/[^\w-]/g, '').slice(0, SESSION_MAX) || 'new';
  const day = dayAndTime(time).slice(0, 10).replaceAll('-', '');
  return `trace-${session}-${day}-${clockTime(time).replace(':', '')}.md`;
}

/** The steps of a turn as a document to be read. They come as JSON text whose secrets are masked already. */
export function traceMarkdown(json: string, { title = '', sessionId = '', at }: TraceAbout = {}): string {
  const steps = recordsIn(asRecord(parseJson(json)).steps);
  return [
    '# 执行轨迹',
    '',
    `- 会话：${title.trim() || '（未命名会话）'}`,
    `- 会话 id：${sessionId.trim() || '（新会话）'}`,
    `- 导出时间：${dayAndTime(at || Date.now())}`,
    `- 步数：${steps.length}`,
    '',
    ...(steps.length ? steps.flatMap(stepLines) : ['（这一轮没有工具步骤）', '']),
    '---',
    '',
    '参数与结果已脱敏（密钥/令牌 → ***，用户目录 → ~）。',
    '',
  ].join('\n');
}

function stepLines(step: Record<string, unknown>, index: number): string[] {
  const texts = [...fenced('参数：', step.input), ...fenced('结果：', step.result)];
  return [
    `## ${index + 1}. ${textOf(step.name) || '未知工具'}`,
    '',
    `- 状态：${textOf(step.status) || 'completed'}`,
    `- 耗时：${Math.max(0, Math.round(numberOf(step.ms)) || 0)}ms`,
    '',
    ...(texts.length ? texts : ['（这一步没有记录参数与结果）', '']),
  ];
}

function fenced(title: string, value: unknown): string[] {
  const text = String(value ?? '')
    .replaceAll('\r\n', '\n')
    .replace(/[ \t]+$/gm, '')
    .trim();
  if (!text) return [];
  // A text that holds a fence of its own would end this one.
  const fence = '`'.repeat(Math.max(3, ...[...text.matchAll(/`{3,}/g)].map(([run]) => run.length + 1)));
  return [title, '', `${fence}text`, text, fence, ''];
}

/** Saves a text as a file of the user's; false when the browser refused. */
export function downloadMarkdown(name: string, text: string): boolean {
  try {
    saveFile(name || 'trace.md', new Blob([text], { type: 'text/markdown;charset=utf-8' }));
    return true;
  } catch {
    return false;
  }
}
