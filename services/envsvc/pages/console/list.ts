import { type DataTable, dataTable, type TableOptions } from '#kit';
import { read } from './api.ts';
import { type LoadKey, provide } from './loads.ts';

interface ListOptions<Row> extends Omit<TableOptions<Row>, 'load'> {
  /** What it is loaded as, and from where; the reply has the rows under `field`. */
  load: { key: LoadKey; path: string; field: string };
  /** Says in a line what they all are. */
  sum: (rows: readonly Row[]) => string;
  /** What that line says before the first answer. */
  hint?: string;
  /** Draws the page around it, which shows that line. */
  redraw: () => void;
  /** Told of every answer. */
  loaded?: (rows: readonly Row[]) => void;
}

export interface List<Row> extends Pick<DataTable<Row>, 'element' | 'rows'> {
  readonly hint: string;
}

/** A table of what one call brings. */
export function list<Row>({ load, sum, redraw, loaded, ...options }: ListOptions<Row>): List<Row> {
  let { hint = '加载中…' } = options;
  const table = dataTable<Row>({
    ...options,
    async load(signal) {
      const reply = await read<Record<string, readonly Row[] | undefined>>(load.path, signal);
      const rows = reply.data?.[load.field] ?? [];
      hint = reply.ok ? sum(rows) : '加载失败';
      if (reply.ok) loaded?.(rows);
      redraw();
      return reply.ok ? rows : reply;
    },
  });
  provide(load.key, table.load);
  return {
    element: table.element,
    get rows() {
      return table.rows;
    },
    get hint() {
      return hint;
    },
  };
}
