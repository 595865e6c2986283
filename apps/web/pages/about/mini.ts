/*
 * Turns the text of release notes into pieces that lit can render, without ever building HTML from
 * the text itself. The text is walked line by line: a run of lines starting with `|` becomes one
 * table, other lines become a heading, a point or plain text. Bold and code are then marked within
 * each line or cell.
 */
import { html, type TemplateResult } from 'lit';

type Piece = string | TemplateResult | Piece[];

/**
 * Either the first group (bold) or the second (code) is filled, and `marked` tells them apart by
 * that.
 */
const MARKS = /\*\*(.+?)\*\*|`([^`]+)`/g;

/** The little Markdown that release notes use: bold, code, points and tables. Its line breaks are shown as they are. */
export function mini(text: string): Piece[] {
  const lines = text.split(/\r?\n/);
  const drawn: Piece[] = [];
  let open = false; // a line of text stands there and has to end; a table ends by itself
  for (let at = 0; at < lines.length; ) {
    const end = endOfTable(lines, at);
    if (end > at) drawn.push(table(lines.slice(at, end)));
    else if (lines[at]!.trim()) drawn.push(open ? '\n' : '', line(lines[at]!));
    if (end > at || lines[at]!.trim()) open = end === at;
    // Without a table `end` equals `at`, so the step of at least one keeps the loop from standing
    // still.
    at = Math.max(end, at + 1);
  }
  return drawn;
}

function endOfTable(lines: string[], from: number): number {
  let end = from;
  while (lines[end]?.trimStart().startsWith('|')) end++;
  return end;
}

/**
 * The second row, where Markdown has its dashes, is dropped unread.
 */
function table([head = '', , ...rows]: string[]): TemplateResult {
  return html`<table>
    <thead><tr>${cellsOf(head).map((cell) => html`<th>${marked(cell)}</th>`)}</tr></thead>
    <tbody>${rows.map((row) => html`<tr>${cellsOf(row).map((cell) => html`<td>${marked(cell)}</td>`)}</tr>`)}</tbody>
  </table>`;
}

function cellsOf(row: string): string[] {
  return row
    .trim()
    .replace(/^\|/, '')
    .replace(/\|$/, '')
    .split('|')
    .map((cell) => cell.trim());
}

function line(text: string): Piece {
  if (text.startsWith('### ')) return html`<b>${marked(text.slice(4))}</b>`;
  return marked(text.replace(/^\s*[-*] /, '\u3000· '));
}

/**
 * Bold is marked again inside, so code within bold works; code is shown as it stands.
 */
function marked(text: string): Piece[] {
  const pieces: Piece[] = [];
  let from = 0;
  for (const found of text.matchAll(MARKS)) {
    const [whole, bold, code] = found;
    pieces.push(text.slice(from, found.index));
    pieces.push(bold ? html`<b>${marked(bold)}</b>` : html`<code>${code}</code>`);
    from = found.index + whole.length;
  }
  return [...pieces, text.slice(from)];
}
