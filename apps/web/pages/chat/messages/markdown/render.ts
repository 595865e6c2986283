import { html, nothing, type TemplateResult } from 'lit';
import { guard } from 'lit/directives/guard.js';
import { type Block, type CodeBlock, columns, parse, type TableBlock, type TextBlock } from './blocks.ts';
import type { Token } from './highlight.ts';
import { type Inline, type MdOptions, splitMentions } from './inline.ts';
import { drawLink, drawPicture } from './pictures.ts';
import type { ArtifactReference } from './references.ts';

export type { MdOptions } from './inline.ts';

/** Draws Markdown. No text of it ever becomes markup. */
export function md(text: string, options: MdOptions = {}): unknown {
  return drawBlocks(parse(text, options));
}

const PART = 40;

/**
 * What follows the first blocks of a long answer stands in parts, each laid out and painted by itself: a word at the end
 * then costs the page no more than in a short answer. Blocks stay in their part, so that nothing that the user has
 * selected or scrolled is drawn again. `settled`: so many of them don't change any more.
 */
export function drawBlocks(blocks: readonly Block[], settled = blocks.length): unknown[] {
  const draw = (block: Block, index: number) =>
    index < settled ? guard([block], () => drawBlock(block)) : drawBlock(block);
  const drawn: unknown[] = blocks.slice(0, PART).map(draw);
  for (let start = PART; start < blocks.length; ) {
    let end = start + PART;
    while (/^h\d$/.test(blocks[end]?.kind ?? '')) end++; // the space above it is shared with what stands before it
    const part = blocks.slice(start, end);
    const from = start;
    const content = () => html`<div class="md-part">${part.map((block, index) => draw(block, from + index))}</div>`;
    drawn.push(end <= settled ? guard([part[0], part.length], content) : content());
    start = end;
  }
  return drawn;
}

/** A plain text with its mentions of files (`@path`) drawn as such. */
export function renderMentions(text: string): unknown {
  return splitMentions(text).map(drawInline);
}

/** Rows that were drawn before are passed over. */
function drawBlock(block: Block): TemplateResult {
  if (block.kind === 'table') return drawTable(block);
  if (block.kind === 'code') return drawCode(block);
  return drawText(block);
}

function drawText({ kind, rows }: TextBlock): TemplateResult {
  switch (kind) {
    case 'paragraph':
      return html`<div class="md-p">${lines(rows)}</div>`;
    case 'quote':
      return html`<blockquote class="md-quote">${lines(rows)}</blockquote>`;
    case 'list':
      return html`<div class="md-list" role="list">
        ${rows.map((row) => guard([row], () => html`<div class="li" role="listitem">${row.map(drawInline)}</div>`))}
      </div>`;
    default:
      return html`<div class=${kind} role="heading" aria-level=${Number(kind[1]) + 2}>${rows[0]!.map(drawInline)}</div>`;
  }
}

function lines(rows: Inline[][]): unknown {
  return rows.map((row, index) => guard([row], () => [index ? html`<br />` : nothing, row.map(drawInline)]));
}

function drawTable(table: TableBlock): TemplateResult {
  const align = columns(table);
  const side = (column: number) => align[column] ?? nothing;
  return html`<div class="md-tbl">
    <table class="md-table">
      <thead>
        <tr>
          ${table.header.map((cell, column) => html`<th class=${side(column)}>${cell.map(drawInline)}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${table.rows.map((row) =>
          guard(
            [row, align.join()],
            () => html`<tr>
              ${row.map(
                ({ whole, content }, column) =>
                  html`<td class="${align[column] ?? ''} ${whole ? 'whole' : ''}">${content.map(drawInline)}</td>`,
              )}
            </tr>`,
          ),
        )}
      </tbody>
    </table>
  </div>`;
}

function drawCode({ language, rows }: CodeBlock): TemplateResult {
  return html`<figure class="md-code">
    <figcaption class="code-head">
      <span class="lang">${language}</span>
      <button type="button" class="code-copy quiet small" aria-label="复制代码">复制</button>
    </figcaption>
    <pre class="md-pre"><code class="hl hl-${language}">${codeParts(rows).map((part, index) =>
      guard([part[0], part.at(-1)], () => [
        index ? html`<span hidden>\n</span>` : nothing,
        html`<span class="code-part">${part.map((row, line) => [line ? '\n' : '', row.map(drawToken)])}</span>`,
      ]),
    )}</code></pre>
  </figure>`;
}

const PART_LINES = 40;

/**
 * Lines of code in parts, each a box of its own: a long program that still grows is laid out anew only in its last one.
 * No part ends with an empty line, which the end of a box would swallow.
 */
function codeParts(rows: Token[][]): Token[][][] {
  const parts: Token[][][] = [];
  let from = 0;
  rows.forEach((row, index) => {
    const full = index - from >= PART_LINES && row.length > 0;
    if (!full && index < rows.length - 1) return;
    parts.push(rows.slice(from, index + 1));
    from = index + 1;
  });
  return parts;
}

function drawToken(token: Token): unknown {
  return typeof token === 'string' ? token : html`<span class="hl-${token.kind}">${token.text}</span>`;
}

function drawInline(piece: Inline): unknown {
  if (typeof piece === 'string') return piece;
  switch (piece.kind) {
    case 'bold':
      return html`<strong>${piece.content.map(drawInline)}</strong>`;
    case 'code':
      return html`<code>${piece.content.map(drawInline)}</code>`;
    case 'mention':
      return html`<code class="mention">${piece.text}</code>`;
    case 'status':
      return html`<span class="md-bad">${piece.text}</span>`;
    case 'link':
      return drawLink(piece.address, piece.content.map(drawInline));
    case 'file':
      return drawFile(piece.artifact, piece.content.map(drawInline));
    case 'image':
      return drawPicture(piece);
  }
}

/** A file of the turn's: a click opens it on the page. */
function drawFile(artifact: ArtifactReference, label: unknown): TemplateResult {
  const { id, kind, name, relPath, size } = artifact;
  return html`<button
    type="button"
    class="md-file"
    title="预览 ${name || '成果'}"
    data-art=${id}
    data-art-kind=${kind ?? ''}
    data-art-name=${name ?? ''}
    data-art-rel=${relPath ?? ''}
    data-art-size=${size ?? 0}
    >${label}</button
  >`;
}
