/*
 * Builds the table in which an approver reads data requests and decides on them. The buttons carry
 * just an id, which is looked up among the table's current rows when clicked. Decisions from a row
 * and from the detail drawer take the same path: ask, send, load the table anew, then draw the
 * open drawer again.
 */
import { html } from 'lit';
import type { DataRequest } from '#contracts/data-service';
import {
  type DataTable,
  dataTable,
  drawer,
  exactTime,
  type Layer,
  orDash,
  pageState,
  type TableAnswer,
  toast,
} from '#kit';
import { askDecision } from './decision.ts';
import { categoryText, type Decision, daysText, detail, statusPill, systemText } from './detail.ts';

interface Source {
  load: (signal: AbortSignal) => Promise<TableAnswer<DataRequest>>;
  /** Whether anybody is signed in who may see them. */
  mayRead: () => boolean;
}

/** What people ask to read, with what an approver can do about it. */
export function requestTable({ load, mayRead }: Source): DataTable<DataRequest> {
  const table = dataTable<DataRequest>({
    label: '数据申请',
    key: ({ id }) => id,
    loading: '数据申请加载中…',
    load,
    columns: [
      {
        title: '申请',
        class: 'code',
        cell: ({ id, at }) => html`${id}<div class="hint">${exactTime(at)}</div>`,
      },
      { title: '申请人', value: ({ requester }) => requester },
      { title: '子系统', value: systemText },
      { title: '数据类别', value: categoryText },
      {
        title: '用途·期限',
        class: 'long',
        cell: (request) => html`${orDash(request.purpose)}<div class="hint">${daysText(request)}</div>`,
      },
      { title: '状态', value: ({ status }) => status, cell: statusPill },
      {
        title: '操作',
        class: 'actions',
        // Approve and reject appear for a pending request alone; with any other status just the
        // details button remains.
        cell: ({ id, status }) => html`
          <button type="button" class="small" @click=${() => openDetail(id)}>详情</button>
          ${
            status === 'pending'
              ? html`<button type="button" class="small" @click=${() => act(id, 'approve')}>通过</button>
                <button type="button" class="small danger" @click=${() => act(id, 'reject')}>驳回</button>`
              : ''
          }`,
      },
    ],
    empty: () =>
      mayRead()
        ? pageState({ state: 'empty', text: '暂无数据申请', more: '客户端提交数据申请后会出现在这里。' })
        : pageState({ state: 'empty', text: '登录后加载。' }),
  });

  // Warns when the row is no longer in the table, so callers simply stop on undefined.
  function find(wanted: string): DataRequest | undefined {
    const found = table.rows.find(({ id }) => id === wanted);
    if (!found) toast('申请不存在，请刷新后重试', 'warn');
    return found;
  }

  function openDetail(id: string): void {
    const opened = find(id);
    if (!opened) return;
    // Looked up at each drawing, so the drawer follows a reload; if the row has left the table,
    // the one it was opened with stays.
    const now = () => table.rows.find((request) => request.id === id) ?? opened;
    const shown = drawer({
      title: '数据申请详情',
      subtitle: id,
      // `shown` is read when a decision is made, by which time it has been assigned.
      content: () => detail(now(), (decision) => act(id, decision, shown)),
    });
  }

  async function act(id: string, decision: Decision, from?: Layer): Promise<void> {
    const request = find(id);
    if (!request) return;
    const { done, sent } = await askDecision(request, decision);
    if (done) from?.close();
    if (sent) await table.load(); // after a refusal too: somebody else may have been faster
    // Comes after the load because the drawer's content reads the reloaded rows.
    from?.update();
  }

  return table;
}
