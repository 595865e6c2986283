import { html } from 'lit';
import { type Column, dataTable, type Reply } from '#kit';
import { card, loaded } from '../parts.ts';

interface Decidable {
  id: string;
  status: string;
}

interface QueueOptions<Row, Given> {
  title: string;
  /** What the list is called at the market. */
  source: string;
  read: (signal: AbortSignal) => Promise<Reply<Given>>;
  rowsIn: (reply: Extract<Reply<Given>, { ok: true }>) => Row[];
  columns: Column<Row>[];
  empty: string | (() => unknown);
  note: string;
}

/** Requests that somebody decides; those that wait come first. It may fail without the other one. */
export function requestQueue<Row extends Decidable, Given>(options: QueueOptions<Row, Given>) {
  const { title, source, read, rowsIn, columns, empty, note } = options;
  const table = dataTable<Row>({ label: title, key: ({ id }) => id, columns, empty });
  const waits = ({ status }: Row) => status === 'pending';
  const found = loaded<Row[]>('加载数据审批…', async (signal) => {
    const reply = await read(signal);
    if (!reply.ok) return { ...reply, data: undefined };
    const rows = rowsIn(reply);
    const data = [...rows.filter(waits), ...rows.filter((row) => !waits(row))];
    if (!signal.aborted) table.show(data);
    return { ...reply, data };
  });
  const pending = () => found.value?.filter(waits).length ?? 0;
  const hint = () => {
    if (found.failed) return '加载失败';
    return found.value ? `${found.value.length} 条 · 待审批 ${pending()} 条 · 来源 ${source}` : '';
  };
  return {
    load: found.load,
    /** How many wait: null as long as nobody knows, none where the answer is a failure. */
    get pending() {
      return found.value || found.failed ? pending() : null;
    },
    draw: () =>
      card({
        title,
        hint: hint(),
        content: found.shown(() => html`${table.element}<p class="hint">${note}</p>`),
      }),
  };
}
