import type { Call } from '#contracts/call';
import { type DataTable, dataTable, type Reply, type TableOptions } from '#kit';
import { ask } from './api.ts';
import { type LoadKey, provide } from './loads.ts';

interface ListOptions<Row> extends Omit<TableOptions<Row>, 'load'> {
  /** What it is loaded as. */
  source: LoadKey;
  load: (signal: AbortSignal) => Promise<Reply<readonly Row[]>>;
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
export function list<Row>({ source, load, sum, redraw, loaded, ...options }: ListOptions<Row>): List<Row> {
  let { hint = '加载中…' } = options;
  const table = dataTable<Row>({
    ...options,
    async load(signal) {
      const reply = await load(signal);
      const rows = reply.data ?? [];
      hint = reply.ok ? sum(rows) : '加载失败';
      if (reply.ok) loaded?.(rows);
      redraw();
      return reply.ok ? rows : reply;
    },
  });
  provide(source, table.load);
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

/** Asks for the list that a call gives under `name`. */
export function rowsOf<Sent, Given, Name extends keyof Given>(call: Call<Sent, Given>, name: Name, sent?: Sent) {
  return async (signal: AbortSignal): Promise<Reply<Given[Name]>> => {
    const reply = await ask(call, {}, sent, { signal });
    return { ...reply, data: reply.data?.[name] } as Reply<Given[Name]>;
  };
}
