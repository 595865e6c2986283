import { type DataTable, dataTable, type TableOptions } from '#kit';

export interface List<Row> extends DataTable<Row> {
  /** Asks anew; what stood there stays when it fails. Throws why, for whoever has more to say than the list does. */
  load(): Promise<void>;
}

interface ListOptions<Row> extends Omit<TableOptions<Row>, 'load'> {
  load: (signal: AbortSignal) => Promise<readonly Row[]>;
  /** Stands before the reason where the list says why it is not there. */
  failed?: string;
}

/** A table of what calls that throw have brought. */
export function list<Row>({ load, failed = '', ...options }: ListOptions<Row>): List<Row> {
  let fault: Error | null = null;
  const table = dataTable<Row>({
    ...options,
    async load(signal) {
      fault = null;
      try {
        return await load(signal);
      } catch (error) {
        if (!signal.aborted) fault = error as Error;
        return failed + (error as Error).message;
      }
    },
  });
  return {
    element: table.element,
    get rows() {
      return table.rows;
    },
    show: table.show,
    toFirstPage: table.toFirstPage,
    redraw: table.redraw,
    async load() {
      await table.load();
      if (fault) throw fault;
    },
  };
}
