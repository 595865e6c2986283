import { html, nothing, render, type TemplateResult } from 'lit';
import { describeError } from '#common/text';
import { parseTrigger, type TriggerHit, type TriggerKind } from './trigger-text.ts';

export { isWordStart, parseTrigger, TRIGGER_CHAR, type TriggerHit, type TriggerKind } from './trigger-text.ts';

export const TRIGGER_EMPTY_FALLBACK = '没有匹配项';

/** One row of the menu. */
export interface TriggerItem {
  id: string;
  label: string;
  sub?: string;
  icon: string;
  hint?: string;
  disabled?: boolean;
}

interface TriggerRows<Item> {
  items: Item[];
  emptyText?: string;
}

interface TriggerContext {
  input: HTMLTextAreaElement;
  query: string;
  /** The trigger character and what follows it up to the caret. */
  start: number;
  end: number;
}

/** What a menu offers, and what a choice does. */
export interface TriggerProvider<Item extends TriggerItem = TriggerItem> {
  load(query: string): TriggerRows<Item> | Promise<TriggerRows<Item>>;
  pick(item: Item, context: TriggerContext): unknown;
  /** False: nothing is selected at first, so that Enter still sends the message. */
  autoSelect?(query: string): boolean;
}

/**
 * The menu at the composer: `@` for files, `/` for commands. There is one for both, so that no two are open together
 * and Enter never picks a row and sends the message as well.
 */
export function createTrigger({ input, menu }: { input: HTMLTextAreaElement; menu: HTMLElement }) {
  const providers = new Map<TriggerKind, TriggerProvider>();
  let hit: TriggerHit | null = null;
  let items: TriggerItem[] = [];
  let index = -1;
  let empty = '';
  /** Raised by every load and every close: an answer to an older question is dropped. */
  let seq = 0;
  let bound = false;

  function register<Item extends TriggerItem>(kind: TriggerKind, provider: TriggerProvider<Item>) {
    providers.set(kind, provider as unknown as TriggerProvider); // it gets back the rows that it gave
    return provider;
  }

  function sync(): TriggerHit | null {
    const found = parseTrigger(input.value, input.selectionStart);
    if (found) open(found);
    else close();
    return found;
  }

  function open(found: TriggerHit): boolean {
    const provider = providers.get(found.kind);
    if (!provider) return false;
    if (hit?.kind !== found.kind) menu.hidden = true; // the other menu's rows are none of this one's
    hit = found;
    index = -1;
    void load(provider, found.query);
    return true;
  }

  async function load(provider: TriggerProvider, query: string): Promise<void> {
    const mine = ++seq;
    let rows: TriggerRows<TriggerItem>;
    try {
      rows = await provider.load(query);
    } catch (fault) {
      rows = { items: [], emptyText: `读取失败：${describeError(fault)}` };
    }
    if (seq !== mine || !hit) return;
    items = rows.items;
    empty = rows.emptyText || TRIGGER_EMPTY_FALLBACK;
    index = provider.autoSelect?.(query) === false ? -1 : items.findIndex(usable);
    paint();
  }

  function paint(): void {
    const rows = items.map((item, at) => triggerRowHtml(item, at, at === index));
    render(rows.length ? rows : html`<p class="trigger-empty" role="option" aria-disabled="true">${empty}</p>`, menu);
    menu.hidden = false;
    const selected = menu.querySelector('[aria-selected="true"]');
    selected?.scrollIntoView({ block: 'nearest' });
    if (selected) input.setAttribute('aria-activedescendant', selected.id);
    else input.removeAttribute('aria-activedescendant');
  }

  function close(focus = false): boolean {
    const wasOpen = hit !== null;
    seq++;
    hit = null;
    items = [];
    index = -1;
    menu.hidden = true;
    input.removeAttribute('aria-activedescendant');
    if (focus) input.focus();
    return wasOpen;
  }

  /** Selects the next row that can be chosen, 1 for down and -1 for up, around both ends. */
  function move(step: 1 | -1): boolean {
    const from = index < 0 && step < 0 ? 0 : index;
    for (let n = 1; n <= items.length; n++) {
      const at = (from + n * step + items.length * n) % items.length;
      if (usable(items[at])) return select(at);
    }
    return false;
  }

  function select(at: number): true {
    index = at;
    paint();
    return true;
  }

  function pick(at: number): boolean {
    const item = items[at];
    const provider = hit && providers.get(hit.kind);
    if (!hit || !provider || !usable(item)) return false;
    const { query, start, end } = hit;
    let done = false;
    try {
      done = provider.pick(item, { input, query, start, end }) !== false;
    } catch (fault) {
      console.warn('[davudov] 菜单操作失败：', fault);
    }
    close(true);
    return done;
  }

  /** True when the key was the menu's. Keys that an input method uses are left to it. */
  function handleKey(event: KeyboardEvent): boolean {
    if (!hit || event.isComposing || event.keyCode === 229) return false;
    switch (event.key) {
      case 'ArrowDown':
      case 'ArrowUp':
        if (move(event.key === 'ArrowDown' ? 1 : -1)) stop(event);
        return true;
      case 'Enter':
        if (!usable(items[index])) {
          close();
          return false;
        }
        stop(event);
        pick(index);
        return true;
      case 'Escape':
        stop(event);
        return close(true);
      case 'Home':
      case 'End':
        if (items.length === 0) return false;
        stop(event);
        return select(event.key === 'Home' ? 0 : items.length - 1);
      default:
        return false;
    }
  }

  function bind(): boolean {
    if (bound) return false;
    bound = true;
    input.addEventListener('input', sync);
    input.addEventListener('blur', () => close());
    // Seen on their way down, before the input box sends the message.
    document.addEventListener('keydown', (event) => event.target === input && handleKey(event), { capture: true });
    document.addEventListener(
      'mousedown',
      ({ target }) => target === input || menu.contains(target as Node) || close(),
      { capture: true },
    );
    menu.addEventListener('mousedown', (event) => event.preventDefault()); // the input box keeps the focus
    menu.addEventListener('click', ({ target }) => {
      const row = (target as Element).closest<HTMLElement>('[data-index]');
      if (row) pick(Number(row.dataset.index));
    });
    return true;
  }

  return {
    register,
    bind,
    sync,
    open,
    close,
    move,
    pick,
    handleKey,
    isOpen: () => hit !== null,
    state: () => ({ open: hit !== null, ...hit, index, empty, items: [...items] }),
  };
}

function usable(item: TriggerItem | undefined): item is TriggerItem {
  return item !== undefined && !item.disabled;
}

function stop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

export function triggerRowHtml(item: TriggerItem, index: number, active: boolean): TemplateResult {
  const { icon, label, sub, hint, disabled = false } = item;
  return html`<button type="button" role="option" tabindex="-1" id="trg-${index}" data-index=${index}
    aria-selected=${active} aria-disabled=${disabled} ?disabled=${disabled}>
    <span class="trigger-icon" aria-hidden="true">${icon}</span>
    <span class="trigger-text"><b>${label}</b>${sub ? html`<span>${sub}</span>` : nothing}</span>
    ${hint ? html`<span class="trigger-hint">${hint}</span>` : nothing}
  </button>`;
}
