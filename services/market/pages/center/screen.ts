import { html, nothing } from 'lit';
import { type Call, type PathValues, requestOf } from '#contracts/call';
import type { Viewed } from '#contracts/market-center-views';
import { type Address, latest, pageState, type Reply } from '#kit';
import { askMarket, whyNot } from '../calls/market.ts';
import { head } from './parts.ts';
import { page } from './session.ts';

/** What stands at an address. */
export interface Screen {
  /** Called whenever somebody comes there. */
  enter(address: Address): void;
  draw(address: Address): unknown;
}

/** A view of the center, the values in its path, and what is asked of it. */
export type Question<T> = readonly [Call<unknown, Viewed<T>>, PathValues?, object?];

export interface Reading<T> {
  /** Null until it came. */
  readonly reply: Reply<Viewed<T>> | null;
  readonly loading: boolean;
  /** What the same view has shown stays until the answer comes; anything else goes. */
  load(...question: Question<T>): Promise<void>;
}

/** The newest question's answer, for what follows one thing at a time. */
export function reading<T>(took: (value: Viewed<T>) => void = () => {}): Reading<T> {
  const newest = latest();
  let asked = '';
  let loading = false;
  let reply: Reply<Viewed<T>> | null = null;
  return {
    get reply() {
      return reply;
    },
    get loading() {
      return loading;
    },
    async load(view, values = {}, wanted) {
      const signal = newest();
      const place = requestOf(view, values, null).address;
      if (place !== asked) reply = null;
      asked = place;
      loading = true;
      const answer = await askMarket(view, values, wanted, { signal });
      if (signal.aborted) return;
      loading = false;
      reply = answer;
      page.redraw();
      if (answer.ok) took(answer.data); // before anything is drawn, which waits for the next frame
    },
  };
}

interface ScreenOptions<T> {
  /** The view of the center that says what stands there. */
  from: (address: Address) => Question<T>;
  /** Called with every answer, before it is drawn. */
  took?: (value: Viewed<T>) => void;
  shown: (value: Viewed<T>, address: Address) => unknown;
  failed: (reply: Reply<unknown>, again: () => void, address: Address) => unknown;
}

/** A screen that shows one view of the center. */
export function screen<T>({ from, took, shown, failed }: ScreenOptions<T>): Screen {
  const found = reading<T>(took);
  const enter = (address: Address) => void found.load(...from(address));
  return {
    enter,
    draw(address) {
      const { reply, loading } = found;
      if (!reply) return pageState({ state: 'loading' });
      const again = () => {
        enter(address);
        page.redraw();
      };
      return [loading ? html`<div class="loading passing"></div>` : nothing, content(reply, address, again)];
    },
  };

  function content(reply: Reply<Viewed<T>>, address: Address, again: () => void): unknown {
    if (reply.status === 0) return trouble('加载失败', '前端异常', whyNot(reply), again);
    if (!reply.ok) return failed(reply, again, address);
    try {
      return shown(reply.data, address);
    } catch (fault) {
      reportError(fault);
      return trouble('加载失败', '前端异常', (fault as Error).message, again);
    }
  }
}

/** A view that has nothing to show because something went wrong. */
export const trouble = (title: string, text: string, more: unknown, again?: () => void, line?: string) => [
  head({ title, line }),
  pageState({ state: 'failed', text, more, act: again }),
];

export const notGathered = (title: string) => (reply: Reply<unknown>, again: () => void) =>
  trouble(title, '聚合失败', whyNot(reply), again);
