/*
 * Draws parsed hunks as plain sections, outside the templates of the viewer. All sections and
 * headers stand in the view before the first line is added, so a child's index is its hunk's index
 * from the start.
 */
import { html, render } from 'lit';
import type { DiffHunk, DiffLine } from './parse-unified.ts';

const LINES_AT_ONCE = 200;
const SIGN = { add: '+', del: '−', ctx: ' ' };

/** Draws all hunks, of a long diff bit by bit, so that the page can be used meanwhile. */
export async function drawHunks(view: HTMLElement, hunks: DiffHunk[], signal: AbortSignal): Promise<void> {
  const blocks = hunks.map(({ header }) => {
    const block = document.createElement('section');
    block.className = 'diff-hunk';
    render(html`<div class="diff-header">${header}</div>`, block);
    return block;
  });
  view.replaceChildren(...blocks);
  // Counts across hunks: with hunks of 30 lines each, the first pause comes after the seventh, at
  // 210.
  let drawn = 0;
  for (const [index, { lines }] of hunks.entries()) {
    for (let start = 0; start < lines.length; start += LINES_AT_ONCE) {
      const part = lines.slice(start, start + LINES_AT_ONCE);
      blocks[index]!.append(partOf(part));
      drawn += part.length;
      if (drawn < LINES_AT_ONCE) continue;
      drawn = 0;
      // A timer, not a mere resolved promise, since only a new task lets the browser handle input
      // and paint in between.
      await new Promise((resolve) => setTimeout(resolve));
      if (signal.aborted) return;
    }
  }
}

function partOf(lines: DiffLine[]): HTMLElement {
  const part = document.createElement('div');
  part.className = 'diff-lines';
  part.style.setProperty('--lines', String(lines.length));
  render(
    lines.map(
      ({ t, noA, noB, text }) =>
        html`<div class="diff-line ${t}"><span>${noA}</span><span>${noB}</span><span>${SIGN[t]}</span><span>${text}</span></div>`,
    ),
    part,
  );
  return part;
}
