import { html, nothing, type TemplateResult } from 'lit';

export interface Tab<Id extends string> {
  id: Id;
  label: string;
  /** How much waits there; not shown at zero. */
  count?: number;
}

/**
 * Tabs within a page; arrow keys move between them.
 *
 *     tabs('审批', [{ id: 'pending', label: '待审批', count: 3 }, { id: 'handled', label: '已处理' }], now, open)
 */
export function tabs<Id extends string>(
  label: string,
  all: readonly Tab<Id>[],
  now: Id,
  pick: (id: Id) => void,
): TemplateResult {
  const move = (event: KeyboardEvent) => {
    const at = all.findIndex(({ id }) => id === now);
    const next = { ArrowRight: at + 1, ArrowLeft: at - 1, Home: 0, End: -1 }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    const to = (next + all.length) % all.length;
    (event.currentTarget as HTMLElement).querySelectorAll('button')[to]?.focus();
    pick(all[to]!.id);
  };
  return html`
    <div class="tabs" role="tablist" aria-label=${label} @keydown=${move}>
      ${all.map(
        ({ id, label, count }) => html`
          <button type="button" role="tab" aria-selected=${id === now} tabindex=${id === now ? 0 : -1}
            @click=${() => pick(id)}>${label}${countBadge(count)}</button>`,
      )}
    </div>
  `;
}

/** How much waits behind a name: `99+` at most, nothing at zero. */
export function countBadge(count: unknown): TemplateResult | typeof nothing {
  const number = Number(count);
  return number > 0 ? html`<span class="count">${number > 99 ? '99+' : number}</span>` : nothing;
}
