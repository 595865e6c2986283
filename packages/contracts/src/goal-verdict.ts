import { isRecord, parseJson } from '#common/text';
import type { GoalVerdict } from './goals.ts';

export const VERDICT_PREFIX = '目标状态：';
export const VERDICT_MARK_OPEN = '<!--davudov-goal:';
export const VERDICT_MARK_CLOSE = '-->';

type Verdict = Pick<GoalVerdict, 'done' | 'reason'>;

/** The ways to write a verdict, the one asked for first. */
const FORMS: [GoalVerdict['source'], (answer: string) => Verdict | null][] = [
  ['prefix', readPrefixed],
  ['mark', readMark],
  ['fence', readFenced],
];

/** Finds out whether a round reached its goal. Nothing is guessed: words that only sound like it never count. */
export function parseGoalVerdict(answer: string): GoalVerdict {
  for (const [source, read] of FORMS) {
    const verdict = read(answer);
    if (verdict) return { ...verdict, parsed: true, source };
  }
  return { done: false, reason: '', parsed: false, source: '' };
}

/** Asks the model for a verdict in a form that can be read back. */
export function verdictInstruction(maxRounds: number, round: number): string {
  return [
    `这是目标的第 ${round}/${maxRounds} 轮。做完这一轮后，最后单独一行写清楚目标状态，格式必须是：`,
    `${VERDICT_PREFIX}{"done":true|false,"reason":"一句话说明"}`,
    '只有目标与验收条件都真的达成时 done 才是 true；没达成就 false（并说明还差什么）。这一行是程序读的，不要改写格式。',
  ].join('\n');
}

function readPrefixed(answer: string): Verdict | null {
  const at = answer.lastIndexOf(VERDICT_PREFIX);
  return at < 0 ? null : parseVerdictJson(firstObject(answer.slice(at)));
}

function readMark(answer: string): Verdict | null {
  const at = answer.lastIndexOf(VERDICT_MARK_OPEN);
  const end = answer.indexOf(VERDICT_MARK_CLOSE, at);
  if (at < 0 || end < 0) return null;
  return parseVerdictJson(answer.slice(at + VERDICT_MARK_OPEN.length, end).trim()); // also of full-width blanks
}

/** Looks at the last closed code block, where the verdict may stand among words or within a larger record. */
function readFenced(answer: string): Verdict | null {
  const pieces = answer.split('```');
  const blocks = Math.floor((pieces.length - 1) / 2);
  const block = pieces[2 * blocks - 1] ?? '';
  const value = parseJson(block.slice(block.indexOf('{'), block.lastIndexOf('}') + 1));
  return verdictOf(value) ?? (isRecord(value) ? verdictOf(value.goal) : null);
}

function parseVerdictJson(text: string): Verdict | null {
  return verdictOf(parseJson(text));
}

function verdictOf(value: unknown): Verdict | null {
  if (!isRecord(value) || typeof value.done !== 'boolean') return null;
  return { done: value.done, reason: typeof value.reason === 'string' ? value.reason : '' };
}

/** From the first brace to the one that closes it; braces within quoted texts don't count. */
function firstObject(text: string): string {
  const start = text.indexOf('{');
  let depth = 0;
  let quoted = false;
  for (let i = start; i >= 0 && i < text.length; i++) {
    const char = text[i];
    if (quoted && char === '\\') i++;
    else if (char === '"') quoted = !quoted;
    else if (!quoted && char === '{') depth++;
    else if (!quoted && char === '}' && --depth === 0) return text.slice(start, i + 1);
  }
  return '';
}
