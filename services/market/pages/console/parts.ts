import { html, nothing, type TemplateResult } from 'lit';
import { live } from 'lit/directives/live.js';
import { dayAndTime, latest, pageState, type Reply, whileBusy } from '#kit';
import { page } from './known.ts';
import { errText } from './session.ts';

export interface Loaded<T> {
  /** Null until it came. */
  readonly value: T | null;
  /** The last question came to nothing. */
  readonly failed: boolean;
  /** Asks anew. What stands there stays until the answer comes; only the newest question is answered. */
  load(): Promise<void>;
  /** Draws the value, or that it is loading or could not be read. */
  shown(draw: (value: T) => unknown): unknown;
}

/**
 * What a view shows and where that comes from.
 *
 *     const people = loaded('加载使用者…', (signal) => ask<{ users: PublicUser[] }>('users', { signal }));
 *
 * What doesn't stand in a view or its drawer says how it is drawn again.
 */
export function loaded<T>(
  text: string,
  from: (signal: AbortSignal) => Promise<Reply<T>>,
  redraw = () => page.redraw(),
): Loaded<T> {
  const newest = latest();
  let value: T | null = null;
  let failed: Reply<T> | null = null;
  const load = async () => {
    const signal = newest();
    const reply = await from(signal);
    if (signal.aborted) return;
    failed = reply.ok ? null : reply;
    if (reply.ok) value = reply.data;
    redraw();
  };
  return {
    get value() {
      return value;
    },
    get failed() {
      return failed !== null;
    },
    load,
    shown(draw) {
      if (value !== null && !failed) return draw(value);
      if (!failed) return pageState({ state: 'loading', text });
      if (value === null) {
        return pageState({ state: failed.status === 403 ? 'forbidden' : 'failed', text: errText(failed), act: load });
      }
      const again = html`<button type="button" class="small" @click=${whileBusy(load)}>重试</button>`;
      return html`<p class="notice bad" role="alert"><span class="grow">${errText(failed)}</span>${again}</p>${draw(value)}`;
    },
  };
}

/** What a view is for, with what can be done with the whole of it: at least to ask anew. */
export function head(title: string, line: unknown, refresh: () => Promise<unknown>, tools?: unknown): TemplateResult {
  return html`
    <header class="page-head">
      <div class="grow"><h1>${title}</h1><p class="hint">${line}</p></div>
      ${tools ?? nothing}
      <button type="button" @click=${whileBusy(refresh)}>刷新</button>
    </header>`;
}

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
  return html`${day}${time ? html`<div class="hint">${time}</div>` : nothing}`;
}

/** What happened, newest first. `code` gives the mark its colour, as for a pill. */
export function timeline(entries: readonly unknown[]): TemplateResult {
  return html`<ol class="timeline">${entries.map((entry) => html`<li>${entry}</li>`)}</ol>`;
}
