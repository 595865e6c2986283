export interface DiffLine {
  t: 'ctx' | 'add' | 'del';
  /** Line number in the old text; null for an added line. */
  noA: number | null;
  /** Line number in the new text; null for a deleted line. */
  noB: number | null;
  text: string;
}

export interface DiffHunk {
  header: string;
  lines: DiffLine[];
}

const HEADER = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/;

/** The hunks of a unified diff. Each runs to the next header, whatever counts its own header names. */
export function parseUnified(unified: string): DiffHunk[] {
  const hunks: DiffHunk[] = [];
  let [a, b] = [0, 0];
  for (const line of unified.split('\n')) {
    const starts = HEADER.exec(line);
    if (starts) {
      [a, b] = [Number(starts[1]), Number(starts[2])];
      hunks.push({ header: line, lines: [] });
      continue;
    }
    const lines = hunks.at(-1)?.lines;
    if (!lines || !line || line.startsWith('\\')) continue;
    const text = line.slice(1);
    if (line[0] === '-') lines.push({ t: 'del', noA: a++, noB: null, text });
    else if (line[0] === '+') lines.push({ t: 'add', noA: null, noB: b++, text });
    else lines.push({ t: 'ctx', noA: a++, noB: b++, text: line[0] === ' ' ? text : line });
  }
  return hunks;
}
