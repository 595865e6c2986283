import { html, type TemplateResult } from 'lit';

/** Two overlapping sheets. */
export const ICON_COPY = icon('M6 5.5h7v8H6zM10 5.5v-3H3v8h3');
/** An open arrow that turns back to its start. */
export const ICON_REGEN = icon('M13 8a5 5 0 1 1-1.5-3.6M13 2v3h-3');
export const ICON_THUMB = icon(
  'M5 7.2v6.3H2.5V7.2zM5 7.2 7.8 2c1.1 0 1.7.8 1.5 1.9L8.9 6.2h3.3c.9 0 1.5.8 1.3 1.7l-.9 4.4c-.2.7-.8 1.2-1.5 1.2H5',
);

/** A line drawing on a grid of 16, in the colour of the text around it. */
function icon(path: string): TemplateResult {
  return html`<svg class="line-icon" viewBox="0 0 16 16" aria-hidden="true"><path d=${path}></path></svg>`;
}
