import fs from 'node:fs';
import path from 'node:path';

export type ModeId = 'standard' | 'brief' | 'plan' | 'build';

/** A reply mode: a fragment of the agent's persona, and a length that its answers keep to. */
export interface ReplyMode {
  id: ModeId;
  label: string;
  desc: string;
  /** Largest answer, in characters other than white space. */
  budget: number;
  /** Largest number of non-empty lines; 0 means no limit. */
  maxLines: number;
  allowCode: boolean;
  /** Whether an answer over the budget is shortened. */
  compress: boolean;
  /** Fenced code doesn't count, and the answer is never cut. */
  codeExempt?: boolean;
  /** Skill fragments that the persona has unless the caller names others. */
  skills?: string[];
}

export const MODES: Readonly<Record<ModeId, ReplyMode>> = {
  standard: {
    id: 'standard',
    label: '标准',
    desc: '结论 + 要点 + 下一步（默认）',
    budget: 300,
    maxLines: 0,
    allowCode: true,
    compress: true,
  },
  brief: {
    id: 'brief',
    label: '极简',
    desc: '三行以内，只给结论和一个动作',
    budget: 80,
    maxLines: 3,
    allowCode: false,
    compress: true,
  },
  plan: {
    id: 'plan',
    label: '方案',
    desc: '结构化长答，可直接拿去汇报',
    budget: 1200,
    maxLines: 0,
    allowCode: true,
    compress: false,
  },
  build: {
    id: 'build',
    label: '创造',
    desc: '先给可运行产物，解释 ≤200 字',
    budget: 200,
    maxLines: 0,
    allowCode: true,
    compress: false,
    codeExempt: true,
    skills: ['cs-app'],
  },
};

export const MODE_IDS = Object.keys(MODES) as ModeId[];
export const DEFAULT_MODE: ModeId = 'standard';

/** The mode that a request names; none named gives the default, an unknown one gives null. */
export function resolveMode(mode: unknown): ModeId | null {
  const id = String(mode ?? '').trim();
  if (!id) return DEFAULT_MODE;
  return Object.hasOwn(MODES, id) ? (id as ModeId) : null;
}

/** The length of a text without its white space, so that Chinese and Latin texts weigh the same. */
export function countChars(text: string): number {
  return text.replace(/\s/g, '').length;
}

export function countLines(text: string): number {
  return linesOf(text).length;
}

function linesOf(text: string): string[] {
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
}

/** Takes the fenced code out of a text. A fence that is never closed stays prose. */
export function splitCodeBlocks(text: string): { prose: string; code: string[] } {
  const code: string[] = [];
  const prose = text.replace(/```[\s\S]*?```/g, (block) => {
    code.push(block);
    return '\n';
  });
  return { prose, code };
}

export function overBudget(text: string, mode: string): { over: boolean; chars: number; lines: number } {
  const { budget, maxLines, codeExempt } = modeOf(mode);
  const chars = countChars(codeExempt ? splitCodeBlocks(text).prose : text);
  const lines = countLines(text);
  return { over: chars > budget || (maxLines > 0 && lines > maxLines), chars, lines };
}

/** Asks the model to shorten its own last answer. The first words keep the message out of the replayed chat. */
export function compressPrompt(mode: string): string {
  const { budget, maxLines } = modeOf(mode);
  const limit = maxLines ? `${budget} 字以内且不超过 ${maxLines} 行` : `${budget} 字以内`;
  return [
    'system-reminder: 长度压缩（不要当作用户新需求，不要调用任何工具）',
    `把你上一条回答压到 ${limit}（按去掉空白后的字符数）。`,
    '只保留结论和最关键的动作/要点，删掉铺垫、解释、重复和客套；不要新增信息，不要改变结论。',
    '直接输出压缩后的正文，不要说明你在压缩。',
  ].join('\n');
}

/** Cuts a text to its mode's budget, at the end of a sentence where one is near, and says so at its end. */
export function truncateToBudget(text: string, mode: string): string {
  const { budget, maxLines, label, codeExempt } = modeOf(mode);
  if (codeExempt) return text.trim();
  const suffix = `（已按${label}压缩）`;
  const kept = endAtSentence(firstChars(text, Math.max(8, budget - countChars(suffix))).trim());
  return (maxLines ? linesOf(kept).slice(0, maxLines).join('\n') : kept) + suffix;
}

function firstChars(text: string, keep: number): string {
  let copied = 0;
  let kept = '';
  for (const character of text) {
    if (/\S/.test(character) && ++copied > keep) break;
    kept += character;
  }
  return kept;
}

function endAtSentence(text: string): string {
  const end = Math.max(...['。', '；', '\n'].map((mark) => text.lastIndexOf(mark)));
  return end > text.length / 2 ? text.slice(0, end + 1).trim() : text;
}

function modeOf(mode: string): ReplyMode {
  return MODES[resolveMode(mode) ?? DEFAULT_MODE];
}

const FRAGMENT_ID = /^[a-z0-9][a-z0-9-]{0,63}$/;

export interface PersonaRequest {
  root: string;
  /** Empty leaves out the mode's fragment and its skills. */
  mode: string;
  /** Absent means the mode's own skills; an empty list means none. */
  skills?: string[];
}

/** The agent's persona: who it is, how it answers in this mode, and what it knows how to do. */
export function composePersona({ root, mode, skills }: PersonaRequest): string {
  const folder = path.join(root, 'packages', 'runtime');
  const fragment = (kind: string, id: string) => readText(path.join(folder, 'persona', kind, `${id}.md`));
  const wanted = skills ?? (mode ? modeOf(mode).skills : undefined) ?? [];
  const ids = new Set(wanted.map((id) => String(id).trim()).filter((id) => FRAGMENT_ID.test(id)));
  return [
    readText(path.join(folder, 'persona', 'base.md')) ?? readText(path.join(folder, 'persona.md')),
    FRAGMENT_ID.test(mode) ? fragment('modes', mode) : null,
    ...[...ids].map((id) => fragment('skills', id)),
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** A text file, trimmed; null when there is none. */
function readText(file: string): string | null {
  return fs.existsSync(file) ? fs.readFileSync(file, 'utf8').trim() : null;
}
