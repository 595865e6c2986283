import { render } from 'lit';
import { needsNext, type Reader, readAll, readLine, remember } from './blocks.ts';
import type { MdOptions } from './inline.ts';
import { drawBlocks } from './render.ts';

export interface MdStream {
  /** Takes the whole text so far. It is drawn with the next frame; what stands is neither read nor drawn again. */
  show(text: string): void;
  /** Other artifacts can be referred to from now on, also by what stands. */
  refer(options: MdOptions): void;
  /** The text is complete: draws at once what is left. */
  finish(): void;
}

/** A line of marks alone would flash up as text before it turns into a heading, a list or a block of code. */
const MARKS_ALONE = /^\s*(?:#{1,4}|>|[-+]|\*{1,2}|\d{1,3}[.)]?|`{1,3}[^`\s]*)?\s*$/;

/** Draws a Markdown text that grows into `body`, at most once a frame. `drawn` is called after each redraw. */
export function streamMd(body: HTMLElement, options: MdOptions = {}, drawn: () => void = () => {}): MdStream {
  let reader: Reader = { blocks: [], open: undefined, options };
  let text = '';
  /** The text at the last redraw, and how far the reader has got in it. */
  let seen = '';
  let at = 0;
  let complete = false;
  let frame = 0;

  body.ariaBusy = 'true'; // a screen reader waits for the whole answer
  const restart = () => {
    reader = { blocks: [], open: undefined, options };
    at = 0;
    complete = false;
  };
  const draw = (whole: boolean) => {
    cancelAnimationFrame(frame);
    frame = 0;
    if (complete || !text.startsWith(seen)) restart();
    seen = text;
    complete = whole;
    at = readLines(reader, text, at);
    const settled = reader.blocks.length - (reader.open ? 1 : 0);
    const back = remember(reader);
    if (whole) readAll(reader, text.slice(at));
    else preview(reader, text.slice(at));
    render(drawBlocks(reader.blocks, settled), body);
    if (!whole) back();
    drawn();
  };
  const drawSoon = () => {
    frame ||= requestAnimationFrame(() => draw(false));
  };

  return {
    show(next) {
      if (next === text) return;
      text = next;
      drawSoon();
    },
    refer(next) {
      options = next;
      reader.options = next;
      if (!/[`\]]/.test(text)) return;
      const whole = complete;
      restart();
      if (whole) draw(true);
      else drawSoon();
    },
    finish() {
      body.ariaBusy = 'false';
      if (!complete || text !== seen) draw(true);
    },
  };
}

/** Reads the lines that are complete and gives the place behind them. */
function readLines(reader: Reader, text: string, from: number): number {
  let at = from;
  for (let line = lineAt(text, at); line; line = lineAt(text, at)) {
    const next = needsNext(reader, line.text) ? lineAt(text, line.end) : line;
    if (!next) return at;
    at = readLine(reader, line.text, next.text) === 2 ? next.end : line.end;
  }
  return at;
}

function lineAt(text: string, from: number): { text: string; end: number } | undefined {
  const ends = /\r\n?|\n/g;
  ends.lastIndex = from;
  const end = ends.exec(text);
  // A carriage return at the very end may be half of a line end.
  if (!end || (end[0] === '\r' && ends.lastIndex === text.length)) return undefined;
  return { text: text.slice(from, end.index), end: ends.lastIndex };
}

/** Reads what is there of the last line, and the line before it when that one waits to be the head of a table. */
function preview(reader: Reader, rest: string): void {
  const [line = '', next] = rest.split(/\r\n?|\n/);
  if (needsNext(reader, line) && line.trimStart().startsWith('|') && /^[\s|:-]*$/.test(next ?? '')) return;
  if (next === undefined) readUnfinished(reader, line);
  else if (readLine(reader, line, next) === 1) readUnfinished(reader, next);
}

function readUnfinished(reader: Reader, line: string): void {
  if (reader.open?.kind === 'code') {
    if (line && !/^\s*`{1,3}$/.test(line)) readLine(reader, line);
  } else if (!MARKS_ALONE.test(line)) readLine(reader, closeMarks(line));
}

/** Ends what the line has opened, so that bold, code and links look from their first letter as they will. */
function closeMarks(line: string): string {
  const withoutTarget = line.replace(/!?\[([^[\]]*)\]\([^)\s]*$/, '$1');
  return closeMark(closeMark(withoutTarget, '`'), '**');
}

function closeMark(line: string, mark: string): string {
  const isOpen = (text: string) => text.split(mark).length % 2 === 0;
  if (!isOpen(line)) return line;
  const bare = line.replace(/[*`]+$/, '');
  return isOpen(bare) ? bare + mark : bare;
}
