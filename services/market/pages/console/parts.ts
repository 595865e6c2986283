import { html, nothing, type TemplateResult } from 'lit';
import { latest, pageHead, pageState, type Reply, whileBusy } from '#kit';
import { whyNot } from '../calls/market.ts';
import { page } from './known.ts';

export { card, dayOverTime, picker, timeline } from '../shared/blocks.ts';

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
 *     const people = loaded('加载使用者…', listUsers);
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
        return pageState({ state: failed.status === 403 ? 'forbidden' : 'failed', text: whyNot(failed), act: load });
      }
      const again = html`<button type="button" class="small" @click=${whileBusy(load)}>重试</button>`;
      return html`<p class="notice bad" role="alert"><span class="grow">${whyNot(failed)}</span>${again}</p>${draw(value)}`;
    },
  };
}

/** What a view is for, with what can be done with the whole of it: at least to ask anew. */
export function head(title: string, line: unknown, refresh: () => Promise<unknown>, tools?: unknown): TemplateResult {
  const all = html`${tools ?? nothing}<button type="button" @click=${whileBusy(refresh)}>刷新</button>`;
  return pageHead({ title, line, tools: all });
}
