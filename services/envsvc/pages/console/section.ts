import { html, nothing, type TemplateResult } from 'lit';
import { whileBusy } from '#kit';
import { type LoadKey, reload } from './loads.ts';

/** What a view is for, with what can be done with the whole of it. */
export function head(title: string, line: string, tools: unknown = nothing): TemplateResult {
  return html`
    <header class="page-head">
      <div class="grow"><h1>${title}</h1><p class="hint">${line}</p></div>
      ${tools}
    </header>`;
}

interface Card {
  title: string;
  hint?: unknown;
  tools?: unknown;
  content: unknown;
}

export function card({ title, hint, tools, content }: Card): TemplateResult {
  return html`
    <section class="part" aria-label=${title}>
      <header><h2>${title}</h2><span class="hint grow">${hint ?? nothing}</span>${tools ?? nothing}</header>
      ${content}
    </section>`;
}

export function refreshButton(key: LoadKey, label = '刷新'): TemplateResult {
  return html`<button type="button" @click=${whileBusy(() => reload(key))}>${label}</button>`;
}

/** A value with a second line below it. */
export function twoLines(first: unknown, second: unknown): TemplateResult {
  return html`<div>${first}</div><div class="hint">${second}</div>`;
}
