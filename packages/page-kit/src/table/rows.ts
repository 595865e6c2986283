import type { Column, Order } from './options.ts';

let collator: Intl.Collator | undefined;

/** Rows by the values of a column; those without one stay last, whichever way it goes. Equal ones keep their order. */
export function sortRows<Row>(rows: readonly Row[], { column, falling }: Order<Row>): Row[] {
  collator ??= new Intl.Collator('zh-CN', { numeric: true });
  const { compare } = collator;
  const valued = rows.map((row) => ({ row, value: column.value!(row) ?? '' }));
  const turn = falling ? -1 : 1;
  valued.sort(({ value: a }, { value: b }) => {
    if (a === b) return 0;
    if (a === '' || b === '') return a === '' ? 1 : -1;
    return turn * (typeof a === 'number' && typeof b === 'number' ? a - b : compare(String(a), String(b)));
  });
  return valued.map(({ row }) => row);
}

/** The rows that hold every word of a search, in any column and in any case. */
export function searchRows<Row>(rows: readonly Row[], columns: readonly Column<Row>[], search: string): readonly Row[] {
  const words = search.toLowerCase().split(/\s+/).filter(Boolean);
  if (!words.length) return rows;
  return rows.filter((row) => {
    const text = columns
      .map(({ value }) => value?.(row) ?? '')
      .join('\n')
      .toLowerCase();
    return words.every((word) => text.includes(word));
  });
}

/** Searches and sorts, and keeps the result until there is another question: a redraw for a tick costs nothing more. */
export function arrange<Row>(columns: readonly Column<Row>[]) {
  let asked: unknown[] = [];
  let answer: readonly Row[] = [];
  return (rows: readonly Row[], search: string, order: Order<Row> | null): readonly Row[] => {
    const question = [rows, search, order];
    if (question.some((part, index) => part !== asked[index])) {
      const found = searchRows(rows, columns, search);
      answer = order ? sortRows(found, order) : found;
      asked = question;
    }
    return answer;
  };
}
