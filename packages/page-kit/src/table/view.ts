/*
 * Turns a table's state and the rows that passed search, order and filter into a lit template,
 * cutting out the one page to draw. Nothing here changes the state itself: a control hands a
 * partial change to `act`, which merges it and has the table drawn anew in the next frame. The
 * frame holds either rows or words in their place. The foot, drawn only while rows are held,
 * carries the fault, the choice or the count, with the pager beside it.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { ifDefined } from 'lit/directives/if-defined.js';
import { repeat } from 'lit/directives/repeat.js';
import { pageState } from '../blocks/page-state.ts';
import { orDash } from '../formats.ts';
import type { Column, TableOptions, TableState } from './options.ts';

/**
 * Fields left out of a change keep their value, as it is merged with Object.assign.
 */
type Act<Row> = (change: Partial<TableState<Row>>) => void;

/** The whole table. Its foot says what goes on, so that no row moves away under the pointer. */
export function tableView<Row>(
  options: TableOptions<Row>,
  state: TableState<Row>,
  found: readonly Row[],
  act: Act<Row>,
  load: () => void,
): TemplateResult {
  const { search, tools, pageSize = 100 } = options;
  // At least one page, so that `pages - 1` can't fall below 0 when nothing was found. 250 rows at
  // 100 a page make 3.
  const pages = Math.max(1, Math.ceil(found.length / pageSize));
  // A filter can shrink the list without resetting `state.page`: at index 2 of 250 rows, one that
  // leaves 120 makes 2 pages, so index 1 is drawn with rows 100 to 119. The state keeps its 2, and
  // the old page returns with the rows.
  const page = Math.min(state.page, pages - 1);
  const rows = found.slice(page * pageSize, (page + 1) * pageSize);
  return html`
    ${search || tools ? html`<div class="tools">${search ? searchBox(search, act) : nothing}${tools?.()}</div>` : nothing}
    <div class="frame" aria-busy=${state.loading}>
      ${state.loading && state.rows ? html`<div class="loading"></div>` : nothing}
      ${rows.length ? tableOf(options, state, rows, act) : insteadOfRows(options, state, load)}
    </div>
    ${state.rows?.length ? html`<div class="foot">${footText(options, state, found, act, load)}${pager(page, pages, act)}</div>` : nothing}
  `;
}

function searchBox<Row>(label: string, act: Act<Row>): TemplateResult {
  // The matches are a different list after each input, so it starts at the first page.
  const search = ({ target }: Event) => act({ search: (target as HTMLInputElement).value, page: 0 });
  return html`<input type="search" placeholder=${label} aria-label=${label} autocomplete="off" spellcheck="false" @input=${search}>`;
}

function tableOf<Row>(
  options: TableOptions<Row>,
  state: TableState<Row>,
  rows: readonly Row[],
  act: Act<Row>,
): TemplateResult {
  const { columns, key, choose, open, label } = options;
  // Looks at the page on show only, as does the box in the head, which leaves ticks on other pages
  // alone.
  const all = rows.every((row) => state.chosen.has(key(row)));
  const tick = (ticked: readonly Row[]) => (event: Event) => {
    // A copy of the whole choice, so that rows outside `ticked` keep their ticks and the state
    // changes through `act` alone.
    const chosen = new Set(state.chosen);
    for (const row of ticked) {
      if ((event.target as HTMLInputElement).checked) chosen.add(key(row));
      else chosen.delete(key(row));
    }
    act({ chosen });
  };
  return html`
    <table aria-label=${label}>
      <thead>
        <tr>
          ${choose ? html`<th class="tick"><input type="checkbox" aria-label="选择本页" .checked=${all} @change=${tick(rows)}></th>` : nothing}
          ${columns.map((column) => headCell(column, state, act))}
        </tr>
      </thead>
      <tbody>
        ${repeat(rows, key, (row) => {
          const id = key(row);
          const ticked = state.chosen.has(id);
          return html`
            <tr class=${ticked ? 'chosen' : ''} tabindex=${ifDefined(open ? 0 : undefined)}
              aria-label=${ifDefined(open?.label(row))} @click=${open && opener(open.run, row)} @keydown=${open && opener(open.run, row)}>
              ${choose ? html`<td class="tick"><input type="checkbox" aria-label="选择 ${id}" .checked=${ticked} @change=${tick([row])}></td>` : nothing}
              ${columns.map(
                ({ value, cell, class: name = '' }) =>
                  html`<td class=${name}>${cell ? cell(row) : orDash(value?.(row))}</td>`,
              )}
            </tr>`;
        })}
      </tbody>
    </table>
  `;
}

/** Rising, falling, and back to the order in which the rows came. */
function headCell<Row>(column: Column<Row>, { order }: TableState<Row>, act: Act<Row>): TemplateResult {
  const { title, value, class: name = '' } = column;
  if (!value) return html`<th class=${name}>${title}</th>`;
  // Columns are compared by identity: the mark stays only while `options.columns` holds the same
  // objects.
  const now = order?.column === column ? (order.falling ? 'descending' : 'ascending') : 'none';
  // The third click on a head gives null, which skips sorting and shows the rows as they came.
  const next = { none: { column, falling: false }, ascending: { column, falling: true }, descending: null }[now];
  return html`
    <th class=${name} aria-sort=${now}>
      <button type="button" class="sort" @click=${() => act({ order: next, page: 0 })}>${title}</button>
    </th>`;
}

/** Opens a row, unless the event was meant for something in it. */
function opener<Row>(run: (row: Row) => void, row: Row) {
  return (event: Event) => {
    const place = event.currentTarget as HTMLElement;
    const target = event.target as HTMLElement;
    if (event instanceof KeyboardEvent) {
      // Keys pressed in a control inside the row bubble up to here; passing them over lets Space
      // still tick a checkbox.
      if (target !== place || (event.key !== 'Enter' && event.key !== ' ')) return;
      // Space would otherwise scroll the page.
      event.preventDefault();
    } else if (target.closest('a, button, input, select, label')) return;
    place.focus(); // where the focus returns to from what opens
    run(row);
  };
}

function insteadOfRows<Row>(
  options: TableOptions<Row>,
  { rows, loading, fault }: TableState<Row>,
  load: () => void,
): unknown {
  const retry = options.load && load;
  // With rows held but all filtered out, the fault is left to the foot, and the text here speaks
  // of the search instead.
  if (fault && !rows?.length) {
    return pageState({ state: fault.forbidden ? 'forbidden' : 'failed', text: fault.text, act: retry });
  }
  if (!rows) return loading ? pageState({ state: 'loading', text: options.loading }) : nothing;
  if (rows.length) return options.unmatched?.() ?? pageState({ state: 'empty', text: '没有符合条件的条目' });
  return typeof options.empty === 'string' ? pageState({ state: 'empty', text: options.empty }) : options.empty();
}

function footText<Row>(
  { key, choose, most = Number.POSITIVE_INFINITY }: TableOptions<Row>,
  { rows, fault, chosen }: TableState<Row>,
  found: readonly Row[],
  act: Act<Row>,
  load: () => void,
): TemplateResult {
  if (fault) {
    return html`<span class="fault" role="alert">${fault.text}。上面是之前的内容。</span><button type="button" class="small" @click=${load}>重试</button>`;
  }
  // What a filter hides must not be changed along with what is seen.
  const ticked = choose ? found.filter((row) => chosen.has(key(row))) : [];
  // `ticked` is taken from all pages of `found`, so the count and the actions include chosen rows
  // that aren't on show.
  if (choose && ticked.length) {
    return html`<span>已选 ${ticked.length} 条</span>${choose(ticked)}
      <button type="button" class="small quiet" @click=${() => act({ chosen: new Set() })}>取消选择</button>`;
  }
  // Not null here, since the foot is drawn only when there are rows.
  const { length } = rows!;
  const count = found.length === length ? length : `${found.length} / ${length}`;
  // With `most` at 200, 199 rows are called the total, but 200 only the latest, as `load` may have
  // stopped at its limit.
  return html`<span class="hint">${length < most ? '共' : '最近'} ${count} 条</span>`;
}

function pager<Row>(page: number, pages: number, act: Act<Row>): TemplateResult | typeof nothing {
  if (pages < 2) return nothing;
  const turn = (to: number) => () => act({ page: to });
  return html`
    <nav class="pager" aria-label="翻页">
      <button type="button" class="small" ?disabled=${page === 0} @click=${turn(page - 1)}>上一页</button>
      <span>${page + 1} / ${pages}</span>
      <button type="button" class="small" ?disabled=${page === pages - 1} @click=${turn(page + 1)}>下一页</button>
    </nav>`;
}
