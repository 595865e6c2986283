import { html } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import { describeError } from '#common/text';
import { dialog, mount, whileBusy } from '#kit';
import { $ } from '../client/index.ts';

/** What became of a call, in words. */
export interface CallResult {
  /** How it ended and how long it took. */
  timing: string;
  tone: 'ok' | 'bad' | '';
  answer: string;
}

interface CallerOptions<Item> {
  /** What can be called, in the order of the list. */
  items(): readonly Item[];
  /** What an entry of the list says. */
  entry(item: Item): unknown;
  /** The parameters to begin with. */
  sample(item: Item): object;
  /** Says above the parameters what was chosen. */
  chosen(item: Item): void;
  call(item: Item, params: unknown): Promise<CallResult>;
  /** Stands in place of an empty list. */
  instead?(): unknown;
}

const NOT_CALLED = '（尚未调用）';

/**
 * A list of what can be called, and beside it the parameters and the answer of the chosen one. The page's markup has the
 * places: `callables`, `params`, `call`, `timing` and `answer`. Gives what draws the list again.
 */
export function caller<Item extends { id: string }>(options: CallerOptions<Item>): () => void {
  const params = $<HTMLTextAreaElement>('params');
  let now: Item | undefined;

  const choose = (item: Item) => {
    now = item;
    params.value = JSON.stringify(options.sample(item), null, 2);
    show({ timing: '', tone: '', answer: NOT_CALLED });
    options.chosen(item);
    redraw();
  };
  const redraw = mount($('callables'), () => {
    const items = options.items();
    if (!items.length) return options.instead?.();
    return repeat(
      items,
      ({ id }) => id,
      (item) =>
        html`<button type="button" class="quiet" aria-pressed=${item.id === now?.id} @click=${() => choose(item)}>${options.entry(item)}</button>`,
    );
  });
  const call = async () => {
    if (!now) return void dialog({ title: '先选一个能力', content: () => '在左侧的清单里点一个，再填参数。' });
    let given: unknown;
    try {
      given = JSON.parse(params.value.trim() || '{}');
    } catch (fault) {
      return show({ timing: '', tone: '', answer: `参数不是合法 JSON：${describeError(fault)}` });
    }
    show(await options.call(now, given));
  };
  $('call').addEventListener('click', whileBusy(call));
  return redraw;
}

function show({ timing, tone, answer }: CallResult): void {
  $('timing').textContent = timing;
  $('timing').className = `said ${tone}`;
  $('answer').textContent = answer;
}
