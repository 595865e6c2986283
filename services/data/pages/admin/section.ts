import { html, nothing, type TemplateResult } from 'lit';

/** A part of a view. It is loaded whenever somebody comes to it. */
export interface Section {
  load: () => Promise<void>;
  draw: () => unknown;
  /** How much waits in it. */
  count?: () => number;
}

/** What came of an action, to be read at leisure. `isFault`: somebody has to see to it. */
export function outputBox(text: string, isFault = false): TemplateResult | typeof nothing {
  return text ? html`<pre class="output ${isFault ? 'fault' : ''}" role="status" tabindex="0">${text}</pre>` : nothing;
}
