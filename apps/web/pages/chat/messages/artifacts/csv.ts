/*
 * Reads CSV text character by character and draws the result as a table of limited size. The
 * reader keeps the whole text's rows; the cut is made when drawing.
 */
import { html, nothing, type TemplateResult } from 'lit';

const CSV_MAX_ROWS = 200;
const CSV_MAX_COLS = 50;

/** The rows of a CSV text; every cell stays the text that it is. */
export function parseCsv(text: string): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  // While set, commas and newlines belong to the cell.
  let quoted = false;
  const endRow = () => {
    rows.push([...row, cell]);
    row = [];
    cell = '';
  };
  for (let at = 0; at < text.length; at++) {
    const char = text[at]!;
    // Must be tested before the single quote: inside quotes, `""` stands for one quote character,
    // and the second is skipped.
    if (quoted && char === '"' && text[at + 1] === '"') {
      cell += '"';
      at++;
    } else if (char === '"') quoted = !quoted;
    else if (quoted) cell += char;
    else if (char === ',') {
      row.push(cell);
      cell = '';
    } else if (char === '\n') endRow();
    else if (char !== '\r') cell += char;
  }
  // Ends a last line that has no newline. For 'a,' the cell is empty but the row is not, so it
  // gives ['a', ''].
  if (cell || row.length) endRow();
  return rows;
}

/** The first row is the head. A large table shows its beginning only. */
export function csvTableHtml(text: string): TemplateResult | undefined {
  const [head, ...rows] = parseCsv(text);
  if (!head) return undefined;
  // The widest row sets the width: a head of 2 and a row of 3 give 3 columns, with a blank third
  // heading.
  const width = rows.reduce((most, row) => Math.max(most, row.length), head.length);
  const columns = Array.from({ length: Math.min(width, CSV_MAX_COLS) }, (_, column) => column);
  const isCut = rows.length > CSV_MAX_ROWS || width > CSV_MAX_COLS;
  return html`<table class="md-table">
      <thead><tr>${columns.map((column) => html`<th>${head[column]}</th>`)}</tr></thead>
      <tbody>
        ${rows.slice(0, CSV_MAX_ROWS).map((row) => html`<tr>${columns.map((column) => html`<td>${row[column]}</td>`)}</tr>`)}
      </tbody>
    </table>
    ${isCut ? html`<p class="hint">表格较大：只显示前 ${CSV_MAX_ROWS} 行 / ${CSV_MAX_COLS} 列，完整内容请下载。</p>` : nothing}`;
}
