import { html, nothing, type TemplateResult } from 'lit';

/** A part of a view. It is loaded whenever somebody comes to it. */
export interface Section {
  load: () => Promise<void>;
  draw: () => unknown;
  /** How much waits in it. */
  count?: () => number;
}

interface Titled {
  title: string;
  note?: string;
  /** Buttons at the right end of the title's line. */
  tools?: unknown;
  content: unknown;
}

/** A part of the page with its name, what it is for, and what can be done with the whole of it. */
export function titled({ title, note, tools, content }: Titled): TemplateResult {
  return html`
    <section class="titled">
      <header>
        <h2>${title}</h2>
        ${note ? html`<span class="hint">${note}</span>` : nothing}
        <span class="grow"></span>${tools ?? nothing}
      </header>
      ${content}
    </section>`;
}

/** What came of an action, to be read at leisure. */
export function outputBox(text: string): TemplateResult | typeof nothing {
  return text ? html`<pre class="output" role="status" tabindex="0">${text}</pre>` : nothing;
}
