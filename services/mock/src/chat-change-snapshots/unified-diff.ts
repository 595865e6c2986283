/** Above this product of line counts the changed middle is replaced as one block, so that no table grows too large. */
const LCS_MAX_CELLS = 4_000_000;
export const CHANGE_UNIFIED_MAX_CHARS = 524_288;
const MIN_CHARS = 2000;
const CONTEXT_LINES = 3;
const MAX_CONTEXT_LINES = 50;

export interface LineCounts {
  add: number;
  del: number;
}

export interface UnifiedDiff extends LineCounts {
  unified: string;
  /** The text has been cut; the counts have not. */
  truncated: boolean;
}

export interface DiffOptions {
  /** Unchanged lines around each change. */
  context?: number;
  beforeLabel?: string;
  afterLabel?: string;
  maxChars?: number;
}

/** Whether a text ends with a line feed makes no difference. */
export function unifiedDiff(before: string, after: string, options: DiffOptions = {}): UnifiedDiff {
  const { context = CONTEXT_LINES, beforeLabel = '改前', afterLabel = '改后' } = options;
  const maxChars = Math.max(options.maxChars || CHANGE_UNIFIED_MAX_CHARS, MIN_CHARS);
  const { head, a, b, tail } = compare(before, after);
  const script = [...marked(' ', head), ...lcsScript(a, b), ...marked(' ', tail)];
  const hunks = hunksOf(script, Math.min(Math.max(context, 0), MAX_CONTEXT_LINES));
  const { lines, truncated } = drawHunks(script, hunks, maxChars);
  if (truncated) lines.push('…（diff 太长，已截断；完整内容请看文件本身）');
  const unified = `${[`--- ${beforeLabel}`, `+++ ${afterLabel}`, ...lines].join('\n')}\n`;
  return { unified, ...countRows(script), truncated };
}

/** The counts of the same diff, for less than its text costs. */
export function countChanges(before: string, after: string): LineCounts {
  const { a, b } = compare(before, after);
  const common = isComparable(a, b) ? commonLengths(a, b)[0]! : 0;
  return { add: b.length - common, del: a.length - common };
}

/** Two texts as lines: what both begin and end with, and what lies between in each. */
interface Comparison {
  head: string[];
  a: string[];
  b: string[];
  tail: string[];
}

function compare(before: string, after: string): Comparison {
  const [a, b] = [linesOf(before), linesOf(after)];
  const shorter = Math.min(a.length, b.length);
  let head = 0;
  while (head < shorter && a[head] === b[head]) head++;
  let tail = 0;
  while (tail < shorter - head && a[a.length - 1 - tail] === b[b.length - 1 - tail]) tail++;
  return {
    head: a.slice(0, head),
    a: a.slice(head, a.length - tail),
    b: b.slice(head, b.length - tail),
    tail: a.slice(a.length - tail),
  };
}

function linesOf(text: string): string[] {
  return text ? text.replace(/\n$/, '').split('\n') : [];
}

function isComparable(a: string[], b: string[]): boolean {
  return a.length > 0 && b.length > 0 && a.length * b.length <= LCS_MAX_CELLS;
}

/**
 * For every i and j, at `i * (b.length + 1) + j`, how many lines `a` from i and `b` from j have in common in the same
 * order. With `LCS_MAX_CELLS` none of these numbers exceeds 2000.
 */
function commonLengths(a: string[], b: string[]): Uint16Array {
  const numbers = new Map<string, number>();
  const numberOf = (line: string) => {
    const known = numbers.get(line) ?? numbers.size;
    numbers.set(line, known);
    return known;
  };
  // Millions of comparisons: numbers take a tenth of the time that texts do.
  const [left, right] = [Int32Array.from(a, numberOf), Int32Array.from(b, numberOf)];
  const width = b.length + 1;
  const lengths = new Uint16Array((a.length + 1) * width);
  for (let i = a.length - 1; i >= 0; i--) {
    const line = left[i];
    for (let j = b.length - 1; j >= 0; j--) {
      const at = i * width + j;
      lengths[at] = line === right[j] ? lengths[at + width + 1]! + 1 : Math.max(lengths[at + width]!, lengths[at + 1]!);
    }
  }
  return lengths;
}

/** Every line behind its mark: " " stands in both texts, "-" only before, "+" only after. */
function lcsScript(a: string[], b: string[]): string[] {
  const script: string[] = [];
  let [i, j] = [0, 0];
  if (isComparable(a, b)) {
    const lengths = commonLengths(a, b);
    const width = b.length + 1;
    while (i < a.length && j < b.length) {
      const at = i * width + j;
      if (a[i] === b[j]) {
        script.push(` ${a[i++]}`);
        j++;
      } else if (lengths[at + width]! >= lengths[at + 1]!) script.push(`-${a[i++]}`);
      else script.push(`+${b[j++]}`);
    }
  }
  return [...script, ...marked('-', a.slice(i)), ...marked('+', b.slice(j))];
}

function marked(mark: string, lines: string[]): string[] {
  return lines.map((line) => mark + line);
}

function countRows(script: string[]): LineCounts {
  const counts = { add: 0, del: 0 };
  for (const row of script) {
    if (row.startsWith('+')) counts.add++;
    else if (row.startsWith('-')) counts.del++;
  }
  return counts;
}

interface Hunk {
  start: number;
  end: number;
}

/** Changes with their context; near ones share a hunk. */
function hunksOf(script: string[], context: number): Hunk[] {
  const hunks: Hunk[] = [];
  for (let at = 0; at < script.length; at++) {
    if (script[at]!.startsWith(' ')) continue;
    const end = Math.min(script.length, at + 1 + context);
    const last = hunks.at(-1);
    if (last && at - last.end <= 2 * context) last.end = end;
    else hunks.push({ start: Math.max(0, at - context), end });
  }
  return hunks;
}

function drawHunks(script: string[], hunks: Hunk[], maxChars: number): { lines: string[]; truncated: boolean } {
  const lines: string[] = [];
  let chars = 0;
  /** Rows, and lines of either text, before the next hunk. */
  const passed = { rows: 0, before: 0, after: 0 };
  for (const { start, end } of hunks) {
    const rows = script.slice(start, end);
    const { add, del } = countRows(rows);
    passed.before += start - passed.rows;
    passed.after += start - passed.rows;
    const [before, after] = [rows.length - add, rows.length - del];
    const header = `@@ -${span(passed.before, before)} +${span(passed.after, after)} @@`;
    chars += header.length;
    if (chars > maxChars) return { lines, truncated: true };
    lines.push(header);
    for (const row of rows) {
      chars += row.length + 1;
      if (chars > maxChars) return { lines, truncated: true };
      lines.push(row);
    }
    passed.rows = end;
    passed.before += before;
    passed.after += after;
  }
  return { lines, truncated: false };
}

/** An empty side names the line before the gap. */
function span(passed: number, count: number): string {
  return `${count ? passed + 1 : passed},${count}`;
}
