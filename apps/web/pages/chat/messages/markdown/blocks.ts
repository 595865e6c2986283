import { addLine, type CodeLines, codeLines, endCode } from './highlight.ts';
import { type Inline, inline, inlineData, type MdOptions } from './inline.ts';

/** A block grows by rows. A row that stands is not changed any more. */
export type Block = TextBlock | TableBlock | CodeBlock;

export interface TextBlock {
  kind: 'paragraph' | 'quote' | 'list' | 'h1' | 'h2' | 'h3';
  rows: Inline[][];
}

export interface TableBlock {
  kind: 'table';
  header: Inline[][];
  /** What the separator row says of each column. */
  align: Align[];
  rows: Cell[][];
}

export interface CodeBlock extends CodeLines {
  kind: 'code';
}

type Align = 'left' | 'center' | 'right' | undefined;

interface Cell {
  content: Inline[];
  /** Undefined for an empty cell. */
  numeric: boolean | undefined;
  /** A code, a name or a number with its unit, which a narrow column must not take apart. */
  whole: boolean;
}

/** Markdown that is read line by line. */
export interface Reader {
  blocks: Block[];
  /** The last block, while the next line may still belong to it. */
  open: Block | undefined;
  options: MdOptions;
}

const FENCE = /^\s*```([\w+#.-]*)\s*$/;
const FENCE_END = /^\s*```\s*$/;
const HEADING = /^(#{1,4})\s+(?=\S)/;
const QUOTE = /^\s*>\s?/;
const LIST = /^\s*(?:[-*+]|(\d+)[.)])\s+/;
const NUMBER = /^[+-]?[¥￥$]?\d[\d,]*(?:\.\d+)?\s*(?:%|ms|s|m|h|min|r\/min|m³\/h|kWh|A|V|℃)?$/;

export function parse(text: string, options: MdOptions = {}): Block[] {
  const reader: Reader = { blocks: [], open: undefined, options };
  readAll(reader, text);
  return reader.blocks;
}

/** Reads a text to its end. */
export function readAll(reader: Reader, text: string): void {
  const lines = text.split(/\r\n?|\n/);
  for (let at = 0; at < lines.length; ) at += readLine(reader, lines[at]!, lines[at + 1]);
  if (reader.open?.kind === 'code') endCode(reader.open);
  reader.open = undefined;
}

/** Reads a line and gives how many lines that took: the head of a table takes its separator row along. */
export function readLine(reader: Reader, line: string, next = ''): 1 | 2 {
  if (!isRun(reader.open, line)) {
    const fence = FENCE.exec(line);
    if (fence) {
      begin(reader, { kind: 'code', ...codeLines(fence[1]!.toLowerCase() || 'code') });
      return 1;
    }
    if (isRow(line) && isSeparator(next)) {
      const header = cells(line).map((cell) => inline(cell, reader.options));
      begin(reader, { kind: 'table', header, align: cells(next).map(alignOf), rows: [] });
      return 2;
    }
  }
  const { open, options } = reader;
  if (open?.kind === 'code') {
    if (!FENCE_END.test(line)) addLine(open, line);
    else {
      endCode(open);
      reader.open = undefined;
    }
  } else if (open?.kind === 'table' && isRow(line)) open.rows.push(dataRow(line, open.header.length, options));
  else readText(reader, line);
  return 1;
}

/** Whether the line can be read only when the next one is known: that one may make it the head of a table. */
export function needsNext(reader: Reader, line: string): boolean {
  return isRow(line) && !isRun(reader.open, line);
}

/** Remembers where the reader stands; the result takes it back there. */
export function remember(reader: Reader): () => void {
  const { blocks, open } = reader;
  const { length } = blocks;
  const state = { ...open };
  const rows = open?.rows.length ?? 0;
  return () => {
    blocks.length = length;
    reader.open = open;
    if (open) Object.assign(open, state).rows.length = rows;
  };
}

/** Each column's alignment: what the table says, else to the right when it holds nothing but numbers. */
export function columns({ header, align, rows }: TableBlock): Align[] {
  return header.map((_, column) => {
    const filled = rows.map((row) => row[column]!.numeric).filter((numeric) => numeric !== undefined);
    return align[column] ?? (filled.length && filled.every(Boolean) ? 'right' : undefined);
  });
}

function begin(reader: Reader, block: Block): void {
  reader.blocks.push(block);
  reader.open = block;
}

/** Whether the line goes on with the open block whatever it would begin elsewhere. */
function isRun(open: Block | undefined, line: string): boolean {
  if (open?.kind === 'quote') return QUOTE.test(line);
  if (open?.kind === 'list') return LIST.test(line);
  return open?.kind === 'code' || (open?.kind === 'table' && isRow(line));
}

function readText(reader: Reader, line: string): void {
  if (!line.trim()) {
    reader.open = undefined;
    return;
  }
  const { kind, mark, text } = textLine(line);
  const content = inline(text, reader.options);
  const row = mark ? [mark, ...content] : content;
  const open = reader.open;
  if (open?.kind === kind) (open as TextBlock).rows.push(row);
  else begin(reader, { kind, rows: [row] });
  if (kind.startsWith('h')) reader.open = undefined;
}

function textLine(line: string): { kind: TextBlock['kind']; mark?: string; text: string } {
  const heading = HEADING.exec(line);
  if (heading) {
    const level = Math.min(heading[1]!.length, 3) as 1 | 2 | 3;
    return { kind: `h${level}`, text: line.slice(heading[0].length) };
  }
  const quote = QUOTE.exec(line);
  if (quote) return { kind: 'quote', text: line.slice(quote[0].length) };
  const list = LIST.exec(line);
  if (!list) return { kind: 'paragraph', text: line };
  const text = line.slice(list[0].length);
  if (!list[1]) return { kind: 'list', mark: '• ', text };
  return text ? { kind: 'list', mark: `${list[1]}. `, text } : { kind: 'list', mark: '• ', text: line.trim() };
}

/** A few characters of any script, or one line's worth of Latin ones. */
const WHOLE = /^(?:.{1,8}|[^\u2e80-\uffef]{1,24})$/u;

function isRow(line: string): boolean {
  return line.includes('|') && !/^\s*```/.test(line);
}

function isSeparator(line: string): boolean {
  return line.includes('|') && cells(line).every((cell) => /^:?-{2,}:?$/.test(cell));
}

function cells(line: string): string[] {
  return line
    .trim()
    .replace(/^\|/, '')
    .replace(/\|$/, '')
    .split('|')
    .map((cell) => cell.trim());
}

function alignOf(separator: string): Align {
  if (separator.endsWith(':')) return separator.startsWith(':') ? 'center' : 'right';
  return separator.startsWith(':') ? 'left' : undefined;
}

/** Exactly as many cells as the header has. */
function dataRow(line: string, width: number, options: MdOptions): Cell[] {
  const texts = cells(line);
  return Array.from({ length: width }, (_, column) => {
    const text = texts[column] ?? '';
    const numeric = text ? NUMBER.test(text) : undefined;
    return { content: inlineData(text, options), numeric, whole: WHOLE.test(text) };
  });
}
