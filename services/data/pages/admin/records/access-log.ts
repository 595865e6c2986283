/*
 * Shows the latest 100 requests to the service, filtered by app, status code and part of the path.
 * The filter fields are the one place where the filters are kept: `filters` reads them from the
 * page each time, both for a query and for an export. An export therefore uses what stands in the
 * fields at the click, even if no query was made with it.
 */
import { html } from 'lit';
import { type AccessLogEntry, readAccessLog } from '#contracts/data-service';
import { dayAndTime, statusTag, titled, whileBusy } from '#kit';
import { askData } from '../api.ts';
import { type List, list } from '../list.ts';
import { attempt } from '../say.ts';
import type { Section } from '../section.ts';
import { saveExport } from './export.ts';

/**
 * Each `name` serves twice, as the name of the input and as the parameter that is sent, so
 * renaming one changes the request.
 */
const FILTERS = [
  { name: 'appId', label: '应用', placeholder: '留空=全部' },
  { name: 'status', label: '状态码', placeholder: '如 403' },
  { name: 'path', label: '路径含', placeholder: '/invoke' },
] as const;

export function accessLog(): Section {
  /** What stands in the fields now, the empty ones as well. */
  const filters = (): string[][] =>
    FILTERS.map(({ name }) => {
      // Before the form is first drawn there is no field to find; the filter then counts as empty
      // and the first load asks for everything.
      const field = requests.element.querySelector<HTMLInputElement>(`[name="${name}"]`);
      return [name, field?.value.trim() ?? ''];
    });
  const query = (event: Event) => {
    // Keeps the browser from submitting the form itself, which would load the page anew.
    event.preventDefault();
    void attempt('', requests.load);
  };
  const requests: List<AccessLogEntry> = list({
    label: '接口访问日志',
    key: ({ reqId, ts }) => `${reqId} ${ts}`,
    most: 100,
    async load(signal) {
      // Empty fields are sent as empty strings. With `403` as the status and nothing else, the
      // request carries `limit` 100, `status` `403`, and an empty `appId` and `path`.
      const asked = { limit: 100, ...Object.fromEntries(filters()) };
      const { entries } = await askData(readAccessLog, {}, asked, { signal });
      return entries.reverse(); // what has just happened stands on top, as in the audit
    },
    // The inputs have no bound value, so drawing the form again leaves what the user has typed.
    tools: () => html`
      <form class="row filters" @submit=${query}>
        ${FILTERS.map(
          ({ name, label, placeholder }) => html`
            <label class="row">${label}<input name=${name} placeholder=${placeholder} autocomplete="off" spellcheck="false"></label>`,
        )}
        <button>查询</button>
        <button type="button" @click=${whileBusy(() => saveExport('access-log', filters()))}>导出 CSV</button>
      </form>`,
    columns: [
      { title: '时间', value: ({ ts }) => dayAndTime(ts), class: 'when' },
      { title: '方法', value: ({ method }) => method },
      { title: '路径', value: ({ path }) => path, class: 'long code' },
      {
        title: '状态',
        value: ({ status }) => status,
        // Redirects count as good: 302 is tagged ok, while 400 and everything above it is tagged
        // bad.
        cell: ({ status }) => statusTag(status >= 400 ? 'bad' : 'ok', String(status)),
      },
      { title: '耗时', value: ({ ms }) => ms, cell: ({ ms }) => `${ms} ms`, class: 'number' },
      { title: '应用', value: ({ appId }) => appId, class: 'address' },
      { title: 'IP', value: ({ ip }) => ip, class: 'code' },
    ],
    empty: '没有记录',
  });
  // `load` passes failures on to the caller; the query form above goes through `attempt` instead.
  return {
    load: requests.load,
    draw: () =>
      titled({
        title: '接口访问日志',
        hint: '谁在什么时候打了哪个接口、什么结果、多久。',
        content: requests.element,
      }),
  };
}
