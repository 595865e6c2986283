/*
 * Keeps a table of small SVG drawings and wraps the one asked for by name in an `<svg>` element,
 * ready to be placed in any lit template. The shapes use lit's `svg` tag because they are parsed
 * apart from their wrapper: made with `html` they would become unknown HTML elements and draw
 * nothing. Each is built once at load and shared, which works since a template result only
 * describes markup.
 */
import { html, svg, type TemplateResult } from 'lit';

/** Line drawings on a grid of 16, in the colour of the text around them. */
const DRAWINGS = {
  copy: svg`<path d="M6 5.5h7v8H6zM10 5.5v-3H3v8h3"/>`,
  thumb: svg`<path d="M5 7.2v6.3H2.5V7.2zM5 7.2 7.8 2c1.1 0 1.7.8 1.5 1.9L8.9 6.2h3.3c.9 0 1.5.8 1.3 1.7l-.9 4.4c-.2.7-.8 1.2-1.5 1.2H5"/>`,
  retry: svg`<path d="M13 8a5 5 0 1 1-1.5-3.6M13 2v3h-3"/>`,
  pen: svg`<path d="m3 13 .6-2.8 7.3-7.3a1.2 1.2 0 0 1 1.7 0l.5.5a1.2 1.2 0 0 1 0 1.7l-7.3 7.3L3 13Z"/>`,
  bin: svg`<path d="M3 4.5h10M6.5 4.5V3h3v1.5M4.5 4.5l.5 8.5h6l.5-8.5M7 7v3.5M9 7v3.5"/>`,
  gear: svg`<circle cx="8" cy="8" r="1.9"/><circle cx="8" cy="8" r="4.3"/><path d="M8 3.7V2M8 14v-1.7M12.3 8H14M2 8h1.7M11 5l1.2-1.2M3.8 12.2 5 11M11 11l1.2 1.2M3.8 3.8 5 5"/>`,
  chevron: svg`<path d="m6 4 4 4-4 4"/>`,
  folder: svg`<path d="M2.5 12.5v-9h3.8l1.4 1.7h5.8v7.3h-11Z"/>`,
  chat: svg`<path d="M2.5 3h11v8H7.2L4.5 13.3V11h-2V3Z"/>`,
  apps: svg`<path d="M2.8 2.8h4v4h-4zM9.2 2.8h4v4h-4zM2.8 9.2h4v4h-4zM9.2 9.2h4v4h-4z"/>`,
  data: svg`<ellipse cx="8" cy="3.9" rx="5" ry="1.9"/><path d="M3 3.9v8.2c0 1 2.2 1.9 5 1.9s5-.9 5-1.9V3.9M3 8c0 1 2.2 1.9 5 1.9S13 9 13 8"/>`,
  compute: svg`<path d="M4.2 4.2h7.6v7.6H4.2zM6.8 6.8h2.4v2.4H6.8zM6 4.2V2M10 4.2V2M6 14v-2.2M10 14v-2.2M4.2 6H2M4.2 10H2M14 6h-2.2M14 10h-2.2"/>`,
  market: svg`<path d="M3.2 6.5v6.8h9.6V6.5M2.4 6.3l1-3.6h9.2l1 3.6c0 .9-.7 1.5-1.4 1.5s-1.4-.6-1.4-1.5c0 .9-.7 1.5-1.4 1.5S8 7.2 8 6.3c0 .9-.7 1.5-1.4 1.5S5.2 7.2 5.2 6.3c0 .9-.7 1.5-1.4 1.5s-1.4-.6-1.4-1.5Z"/>`,
  check: svg`<circle cx="8" cy="8" r="5.5"/><path d="m5.6 8.2 1.7 1.7 3.1-3.6"/>`,
  key: svg`<circle cx="5.3" cy="10.7" r="2.8"/><path d="m7.3 8.7 5.9-5.9M10.6 5.4l2 2"/>`,
};

/**
 * Taken from the table's keys, so a new drawing extends it and a removed one makes its remaining
 * typed uses fail to compile.
 */
export type IconName = keyof typeof DRAWINGS;

/** Says nothing by itself: the button or text beside it carries the name. */
export function icon(name: IconName): TemplateResult {
  // The `viewBox` must match the grid of the drawings: shown 32 pixels wide, x = 8 lands at pixel
  // 16. Size, stroke and fill are not set here, so they are left to the styles.
  return html`<svg class="line-icon" viewBox="0 0 16 16" aria-hidden="true">${DRAWINGS[name]}</svg>`;
}
