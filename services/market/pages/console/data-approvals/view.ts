/*
 * Shows the queues of app requests and user requests on one page, with tiles that count what
 * waits. Each queue loads and fails by itself, and a joint `load` runs both and then notes the sum
 * for the menu. The same `load` goes to the columns, so that a decision in either table refreshes
 * both queues and the counts.
 */
import { html } from 'lit';
import type { DataRequest } from '#contracts/data-service';
import { pageState, statTiles, type View } from '#kit';
import { listDataRequests, listKeyRequests } from '../../calls/keys.ts';
import { dataRequestRows } from '../../shared/data-access.ts';
import { known, noteWaiting } from '../known.ts';
import { head } from '../parts.ts';
import { appColumns, userColumns } from './columns.ts';
import { requestQueue } from './queue.ts';

/** The requests for data, of apps and of users, side by side. */
export function pageDataApprovals(): View {
  // The sum is noted after both loads have settled, as the counts come from their results. A queue
  // whose count is still null adds 0. The queues are declared below, which works because `load` is
  // not called before they exist.
  const load = async () => {
    await Promise.all([forApps.load(), forUsers.load()]);
    noteWaiting({ data: (forApps.pending ?? 0) + (forUsers.pending ?? 0) });
  };
  const forApps = requestQueue({
    title: '应用级数据授权',
    source: 'app-key-requests',
    read: listKeyRequests,
    // Unwraps the reply here, because the queue does not know under which name the rows arrive.
    rowsIn: ({ data }) => data.requests,
    columns: appColumns(load),
    empty: () =>
      pageState({
        state: 'empty',
        text: '还没有应用级数据授权申请',
        more: '开发者在「我的应用 → 详情 → KEY」提交后会出现在这里',
      }),
    note: '通过前会页内确认将签发的范围；驳回必须填原因（会展示给开发者）。批准后由数据服务签发应用 KEY。',
  });
  const forUsers = requestQueue({
    title: '用户级数据权限',
    source: 'data-requests',
    read: listDataRequests,
    rowsIn: dataRequestRows<DataRequest>,
    columns: userColumns(load),
    empty: '还没有用户级数据权限申请',
    note: '通过前会页内确认写入数据服务授权台账的子系统 / 数据类别；驳回必须填原因。',
  });
  return {
    id: 'data',
    label: '数据审批',
    // Reads the noted sum rather than the queues, so it changes when `noteWaiting` has run.
    count: () => known.waiting.data,
    enter: () => void load(),
    draw() {
      const [apps, users] = [forApps.pending, forUsers.pending];
      // A sum needs both counts: 3 and null give null, shown as …, while 3 and 0 give 3. The tile
      // is marked as waiting for a sum above 0, not for 0 or null.
      const all = apps === null || users === null ? null : apps + users;
      const [allText, appText, userText] = [all, apps, users].map((count) => count ?? '…');
      const line = `待审批 ${allText} 条（应用级 ${appText} / 用户级 ${userText}）· 通过前页内确认，驳回必须填原因`;
      return html`
        ${head('数据审批', line, load)}
        ${statTiles([
          { label: '待审批合计', value: allText, note: '应用级 + 用户级', waits: Boolean(all) },
          { label: '应用级待审批', value: appText, note: '通过后签发应用 KEY' },
          { label: '用户级待审批', value: userText, note: '通过后写数据服务授权台账' },
        ])}
        ${forApps.draw()} ${forUsers.draw()}`;
    },
  };
}
