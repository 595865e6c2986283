import { html, nothing, type TemplateResult } from 'lit';

interface Head {
  /** The way back, say. */
  above?: unknown;
  title: unknown;
  line?: unknown;
  /** What can be done with the whole of it. */
  tools?: unknown;
}

/** What a view or page is called, what it is for, and its buttons at the right end. */
export function pageHead({ above, title, line, tools }: Head): TemplateResult {
  return html`
    <header class="page-head">
      <div class="grow">${above ?? nothing}<h1 class="row">${title}</h1>${line ? html`<p class="hint">${line}</p>` : nothing}</div>
      ${tools ?? nothing}
    </header>`;
}

interface Titled {
  title: string;
  hint?: unknown;
  tools?: unknown;
  content: unknown;
}

/** A part of a view with its name, what it is for, and what can be done with the whole of it. */
export function titled({ title, hint, tools, content }: Titled): TemplateResult {
  return html`
    <section class="titled" aria-label=${title}>
      <header>
        <h2>${title}</h2>
        ${hint ? html`<span class="hint">${hint}</span>` : nothing}
        <span class="grow"></span>${tools ?? nothing}
      </header>
      ${content}
    </section>`;
}

/** A value in a list with what else tells it apart, if anything, below it. */
export function twoLines(first: unknown, second: unknown): TemplateResult {
  return html`${first}${second ? html`<div class="hint">${second}</div>` : nothing}`;
}
