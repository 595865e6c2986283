import { html, nothing, type TemplateResult } from 'lit';
import { live } from 'lit/directives/live.js';
import { dayAndTime, twoLines } from '#kit';

// What the market's back offices draw alike, whoever is signed in there.

interface Card {
  title: string;
  hint?: unknown;
  tools?: unknown;
  content: unknown;
}

/** A part of a view with a name. */
export function card({ title, hint, tools, content }: Card): TemplateResult {
  return html`
    <section class="card part" aria-label=${title}>
      <header><h2>${title}</h2><span class="hint grow">${hint ?? nothing}</span>${tools ?? nothing}</header>
      ${content}
    </section>`;
}

/** A choice above a list. What it is set to is offered, also when nothing there has it any more. */
export function picker(
  label: string,
  options: readonly (readonly [value: string, text: string])[],
  now: string,
  pick: (value: string) => void,
): TemplateResult {
  const all = options.some(([value]) => value === now) ? options : [...options, [now, now] as const];
  return html`
    <select aria-label=${label} @change=${({ currentTarget }: Event) => pick((currentTarget as HTMLSelectElement).value)}>
      ${all.map(([value, text]) => html`<option value=${value} .selected=${live(value === now)}>${text}</option>`)}
    </select>`;
}

/** A moment in a narrow column: the day, and the time below it. */
export function dayOverTime(at: string | null | undefined): TemplateResult {
  const [day, time] = dayAndTime(at).split(' ');
  return twoLines(day, time);
}

/** What happened, newest first. `code` gives the mark its colour, as for a pill. */
export function timeline(entries: readonly unknown[]): TemplateResult {
  return html`<ol class="timeline">${entries.map((entry) => html`<li>${entry}</li>`)}</ol>`;
}
