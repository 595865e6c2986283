/** A stretch of code: plain, or a comment, string, number or keyword. */
export type Token = string | { kind: 'com' | 'str' | 'num' | 'kw'; text: string };

/** Code that comes line by line. Each line is read once. */
export interface CodeLines {
  language: string;
  rows: Token[][];
  /** What would end the comment or string that the last line left open; empty when none is. */
  open: Closer | '';
  /** The row in which that one began. */
  openRow: number;
  /** What stands here ends nothing any more: an opening before it was found to have no end. */
  missing: string;
}

type Closer = '*/' | '"' | "'" | '`';

interface Grammar {
  /** What begins a token. */
  starts: RegExp;
  lineComment: string;
}

const SHARED_JS = 'const let var function return if else for while await async import export from new class';
const LITERALS_JS = 'true false null undefined';
const shell = grammar('#', 'if then else fi for in do done case esac function export local return echo');
const python = grammar(
  '#',
  'def class return if elif else for while import from as try except finally with lambda True False None',
);

const HL_LANGS = new Map<string, Grammar>([
  ['js', grammar('//', `${SHARED_JS} try catch throw typeof instanceof ${LITERALS_JS}`)],
  ['jsx', grammar('//', `${SHARED_JS} ${LITERALS_JS}`)],
  ['ts', grammar('//', `${SHARED_JS} interface type enum public private readonly ${LITERALS_JS}`)],
  ['json', grammar('', 'true false null')],
  ['sh', shell],
  ['bash', shell],
  [
    'pwsh',
    grammar('#', 'if else elseif foreach for while function param return try catch finally throw true false null'),
  ],
  ['python', python],
  ['py', python],
]);

export function codeLines(language: string): CodeLines {
  return { language, rows: [], open: '', openRow: 0, missing: '' };
}

/** A comment or string that has no end on its line is taken to go on in the next ones, until `endCode` knows better. */
export function addLine(code: CodeLines, line: string): void {
  code.rows.push(readLine(code, line));
}

/** The code is complete: whatever is still open has no end, so what opened it is plain text. */
export function endCode(code: CodeLines): void {
  while (code.open) {
    code.missing += code.open;
    code.open = '';
    const [first, ...rest] = code.rows.splice(code.openRow);
    const opened = first!.pop()!;
    const again = readLine(code, textOf([opened]));
    code.rows.push([...first!, ...again]);
    for (const row of rest) addLine(code, textOf(row));
  }
}

function readLine(code: CodeLines, line: string): Token[] {
  const known = HL_LANGS.get(code.language);
  if (!known) return line ? [line] : [];
  const row: Token[] = [];
  let from = 0;
  const add = (kind: Exclude<Token, string>['kind'], start: number, end: number) => {
    if (start > from) row.push(line.slice(from, start));
    row.push({ kind, text: line.slice(start, end) });
    from = end;
  };
  if (code.open) add(kindOf(code.open), 0, endOrOpen(code, line, code.open, 0));
  let match = find(known.starts, line, from);
  while (match) {
    const [start] = match;
    const after = match.index + start.length;
    const closer = start === '/*' ? '*/' : start;
    if (code.missing.includes(closer)) {
      match = find(known.starts, line, after);
      continue;
    }
    if (start === known.lineComment) add('com', match.index, line.length);
    else if (isCloser(closer)) add(kindOf(closer), match.index, endOrOpen(code, line, closer, after));
    else add(/\d/.test(start) ? 'num' : 'kw', match.index, after);
    match = find(known.starts, line, from);
  }
  return from < line.length ? [...row, line.slice(from)] : row;
}

function find(pattern: RegExp, line: string, from: number): RegExpExecArray | null {
  pattern.lastIndex = from;
  return pattern.exec(line);
}

function isCloser(text: string): text is Closer {
  return ['*/', '"', "'", '`'].includes(text);
}

function kindOf(closer: Closer): 'com' | 'str' {
  return closer === '*/' ? 'com' : 'str';
}

/** Where a comment or string ends on this line. One that doesn't stays open. */
function endOrOpen(code: CodeLines, line: string, closer: Closer, from: number): number {
  const end = closer === '*/' ? line.indexOf(closer, from) : endOfString(line, closer, from);
  if (end < 0 && !code.open) code.openRow = code.rows.length;
  code.open = end < 0 ? closer : '';
  return end < 0 ? line.length : end + closer.length;
}

function endOfString(line: string, quote: string, from: number): number {
  for (let at = from; at < line.length; at++) {
    if (line[at] === '\\') at++;
    else if (line[at] === quote) return at;
  }
  return -1;
}

function textOf(row: Token[]): string {
  return row.map((token) => (typeof token === 'string' ? token : token.text)).join('');
}

function grammar(lineComment: string, keywords: string): Grammar {
  const comments = { '': '', '#': '#|', '//': '//|/\\*|' }[lineComment];
  const words = `\\b(?:\\d+(?:\\.\\d+)?|${keywords.replaceAll(' ', '|')})\\b`;
  return { lineComment, starts: new RegExp(`${comments}["'\`]|${words}`, 'g') };
}
