import type { Reply } from '../request.ts';

export interface Column<Row> {
  title: string;
  /** What the column is sorted and searched by, and what it shows unless `cell` draws it. */
  value?: (row: Row) => string | number | null | undefined;
  cell?: (row: Row) => unknown;
  /** `long` text takes several lines; `number` and `actions` stand at the right, `code` in even letters. */
  class?: string;
}

export interface Order<Row> {
  column: Column<Row>;
  falling: boolean;
}

/** The rows, or why there are none: the failed reply, or words of the page's own. */
export type TableAnswer<Row> = readonly Row[] | Reply<unknown> | string;

export interface TableOptions<Row> {
  /** Accessible name. */
  label: string;
  columns: readonly Column<Row>[];
  /** What tells a row from all others, also after it was loaded again. */
  key: (row: Row) => string;
  load?: (signal: AbortSignal) => Promise<TableAnswer<Row>>;
  /** How many rows `load` gives at most. With so many they aren't called all that there are, but the latest. */
  most?: number;
  /** What to say, and what to do, when there are none. */
  empty: string | (() => unknown);
  /** What to say when filter and search let none through. */
  unmatched?: () => unknown;
  /** What takes a while, until the first rows come. */
  loading?: string;
  /** Offers a search and says what for. */
  search?: string;
  /** Which rows the page's own filters let through. */
  filter?: (row: Row) => boolean;
  /** The page's own filters and buttons, above the table. */
  tools?: () => unknown;
  /** Lets the user tick rows; draws what can be done with them. */
  choose?: (rows: readonly Row[]) => unknown;
  /** What a click on a row opens, or Enter while it has the focus; `label` says so to those who only hear it. */
  open?: { label: (row: Row) => string; run: (row: Row) => void };
  /** Rows a page; 100 when not given. */
  pageSize?: number;
}

export interface DataTable<Row> {
  readonly element: HTMLElement;
  readonly rows: readonly Row[];
  /** Asks anew; what stands there stays until the answer comes. */
  load(): Promise<void>;
  show(rows: readonly Row[]): void;
  /** Turns to the first page, as another question's rows deserve. */
  toFirstPage(): void;
  /** Draws again what depends on more than the rows: a filter, a button that is busy. */
  redraw(): void;
}

export interface TableState<Row> {
  /** Null until some came. */
  rows: readonly Row[] | null;
  loading: boolean;
  fault: { text: string; forbidden: boolean } | null;
  order: Order<Row> | null;
  search: string;
  page: number;
  /** The keys of the ticked rows. */
  chosen: Set<string>;
}
