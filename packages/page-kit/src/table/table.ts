import { refusalText } from '../blocks/refusal.ts';
import { latest } from '../latest.ts';
import { mount } from '../mount.ts';
import type { DataTable, TableAnswer, TableOptions, TableState } from './options.ts';
import { arrange } from './rows.ts';
import { tableView } from './view.ts';

/**
 * A table that sorts, searches, turns pages and lets rows be ticked, and that says so when it waits, is empty, has
 * failed or may not be seen. New rows leave the focus, the scroll position and the ticks where they are.
 *
 *     const keys = dataTable<Key>({
 *       label: 'KEY 清单',
 *       key: ({ keyId }) => keyId,
 *       load: listKeys,
 *       columns: [
 *         { title: '应用', value: ({ appId }) => appId },
 *         { title: '状态', value: ({ status }) => status, cell: ({ status }) => statusTag('ok', status) },
 *       ],
 *       empty: '还没有 KEY',
 *     });
 */
export function dataTable<Row>(options: TableOptions<Row>): DataTable<Row> {
  const element = document.createElement('div');
  element.className = 'data-table';
  const state: TableState<Row> = {
    rows: null,
    loading: false,
    fault: null,
    order: null,
    search: '',
    page: 0,
    chosen: new Set(),
  };
  const newest = latest();
  const arranged = arrange(options.columns);
  /** Takes over a change and draws it. */
  const act = (change: Partial<TableState<Row>>) => {
    Object.assign(state, change);
    redraw();
  };
  const load = async () => {
    const signal = newest();
    act({ loading: true });
    const answer = await options.load!(signal).catch((fault) => {
      reportError(fault); // a fault of the page itself must not leave the table waiting for ever
      return '加载失败';
    });
    if (!signal.aborted) act(answered(answer)); // else a newer question is under way
  };
  const redraw = mount(element, () => {
    const found = arranged(state.rows ?? [], state.search, state.order);
    return tableView(options, state, options.filter ? found.filter(options.filter) : found, act, load);
  });
  return {
    element,
    get rows() {
      return state.rows ?? [];
    },
    load,
    show: (rows) => act(answered(rows)),
    toFirstPage: () => act({ page: 0 }),
    redraw,
  };
}

function answered<Row>(answer: TableAnswer<Row>): Partial<TableState<Row>> {
  if (isRows(answer)) return { rows: answer, loading: false, fault: null };
  if (typeof answer === 'string') return { loading: false, fault: { text: answer, forbidden: false } };
  const forbidden = answer.status === 403;
  const fault = { text: refusalText(answer, '加载失败'), forbidden };
  return forbidden ? { rows: null, loading: false, fault } : { loading: false, fault }; // what may not be seen, goes
}

function isRows<Row>(answer: TableAnswer<Row>): answer is readonly Row[] {
  return Array.isArray(answer);
}
