/*
 * Shows the audit log as a table that can be narrowed by action, target and number of rows. One
 * filter object is shared by the tools, the address and the loader: entering the page fills it
 * from the address query, and a change in the tools is written to it, noted in the address and
 * followed by a new load. The two selects apply at once, while typing in the target box goes
 * through a debounce first.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { MarketAuditRecord } from '#contracts/market-admin';
import { dataTable, dayAndTime, noteInAddress, orDash, readAddress, type View } from '#kit';
import { readAudit } from '../../calls/admin.ts';
import { whyNot } from '../../calls/market.ts';
import { ACTION_LABEL, actionLabel } from '../../shared/labels.ts';
import { pill } from '../../shared/pills.ts';
import { debounce } from '../../shared/texts.ts';
import { page } from '../known.ts';
import { head } from '../parts.ts';

/**
 * Kept as strings, because they are compared with the filter's limit, which comes as text from the
 * address or a select.
 */
const COUNTS = ['50', '100', '200', '500'];

/** What people have done at the market. The address holds the filter, so that a finding can be passed on. */
export function pageAudit(): View {
  const filter = { action: '', target: '', limit: '100' };
  /** What was typed keeps its blanks while somebody goes on typing. */
  const asked = () => ({ ...filter, target: filter.target.trim() });
  // The filter is changed before anything else, since both the address and the loader read it
  // through `asked`. A change may name just one field; the others stay as they were.
  const apply = (change: Partial<typeof filter>) => {
    Object.assign(filter, change);
    noteInAddress(asked());
    return table.load();
  };
  // The address is looked at when the delay is over, not when the key is pressed. Without that
  // check a late search would write this filter into the address of another page.
  const search = debounce((target: string) => {
    if (readAddress().path[0] === 'audit') void apply({ target }); // else somebody has gone on
  }, 400);
  /** Records have no name of their own, and several may share a moment. */
  const places = new WeakMap<MarketAuditRecord, string>();

  const table = dataTable<MarketAuditRecord>({
    label: '审计日志',
    // The loader numbers the rows before it returns them, and the `!` relies on that order.
    key: (record) => places.get(record)!,
    async load(signal) {
      const reply = await readAudit(asked(), signal);
      if (!reply.ok) return whyNot(reply);
      const { rows } = reply.data;
      // Numbers run downwards: of three rows the first gets 3 and the last 1. If a fourth then
      // appears on top it gets 4, and the older three keep their keys, as long as the limit does
      // not cut the list.
      rows.forEach((record, index) => void places.set(record, `${rows.length - index}`));
      // The heading with the row count lies outside the table, so the page has to be drawn again
      // too.
      page.redraw();
      return rows;
    },
    loading: '加载审计日志…',
    empty: '还没有操作记录',
    tools: () => tools(filter, apply, search),
    columns: [
      { title: '时间', value: ({ at }) => at, cell: ({ at }) => dayAndTime(at) },
      { title: '操作者', value: ({ actor }) => actor },
      {
        title: '动作',
        value: ({ action }) => action,
        // Where the label is the same as the code, the second line would just repeat it and is
        // left out.
        cell: ({ action }) => {
          const label = actionLabel(action);
          return html`${pill('', label)}${label === action ? nothing : html`<div class="hint">${action}</div>`}`;
        },
      },
      { title: '对象', class: 'code long', value: ({ target }) => target, cell: ({ target }) => orDash(target) },
      { title: '详情', class: 'long', cell: ({ detail }) => detailView(detail) },
    ],
  });

  return {
    id: 'audit',
    label: '审计日志',
    enter({ query }) {
      // What the query lacks goes back to its default, so a filter from an earlier visit does not
      // linger: `action=x` alone gives an empty target and a limit of 100.
      const { action = '', target = '', limit = '100' } = Object.fromEntries(query);
      Object.assign(filter, { action, target, limit });
      void table.load();
    },
    draw: () => html`
      ${head('审计日志', `共 ${table.rows.length} 条（最多回读 500 行）· 不含 token / 密码 / KEY 明文`, table.load)}
      ${table.element}`,
  };
}

type Filter = Record<'action' | 'target' | 'limit', string>;

function tools(
  now: Filter,
  apply: (change: Partial<Filter>) => void,
  search: (target: string) => void,
): TemplateResult {
  const chosen = ({ currentTarget }: Event) => (currentTarget as HTMLInputElement).value;
  return html`
    <select aria-label="动作" @change=${(event: Event) => apply({ action: chosen(event) })}>
      <option value="" .selected=${!now.action}>全部动作</option>
      ${Object.entries(ACTION_LABEL).map(
        ([action, label]) =>
          html`<option value=${action} .selected=${action === now.action}>${label}（${action}）</option>`,
      )}
    </select>
    <input type="search" aria-label="对象前缀" .value=${now.target} placeholder="对象前缀，如 app: / dev: / user: / catalog"
      @input=${(event: Event) => search(chosen(event))}>
    <select aria-label="条数" @change=${(event: Event) => apply({ limit: chosen(event) })}>
      ${COUNTS.map((count) => html`<option value=${count} .selected=${count === now.limit}>${count} 条</option>`)}
    </select>`;
}

function detailView(detail: MarketAuditRecord['detail']): unknown {
  // A missing detail and an empty object both end as a dash, so nobody unfolds an empty block.
  if (!detail || Object.keys(detail).length === 0) return '—';
  return html`<details><summary>详情</summary><pre>${JSON.stringify(detail, null, 2)}</pre></details>`;
}
