import { html, nothing, type TemplateResult } from 'lit';

/** A part of a view. It is loaded whenever somebody comes to it. */
export interface Section {
  load: () => Promise<void>;
  draw: () => unknown;
  /** How much waits in it. */
  count?: () => number;
}

/** What came of an action, to be read at leisure. */
export function outputBox(text: string): TemplateResult | typeof nothing {
  return text ? html`<pre class="output" role="status" tabindex="0">${text}</pre>` : nothing;
}
