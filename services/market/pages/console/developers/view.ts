/*
 * Draws the console page that lists developers in a table narrowed by status. One load reads them
 * all and, when it succeeds without being aborted, fills the table and notes how many are pending
 * in the shared counts, from which the page takes its own number. The status picker only changes a
 * variable that the table's filter reads, so it needs a redraw but no request. An address with
 * `drawer` opens one developer on top of the list.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { Developer } from '#contracts/market-people';
import { dataTable, dayAndTime, orDash, pageState, type View } from '#kit';
import { known, noteWaiting } from '../known.ts';
import { head, loaded } from '../parts.ts';
import { appChips } from '../people/apps.ts';
import { decisionButtons, personStatusPill } from '../people/decisions.ts';
import { openDeveloper } from './drawer.ts';
import { quotaOf, readDevelopers } from './records.ts';

/**
 * The empty value stands for any status, because the filter lets everything through while `state`
 * is empty. The others are compared with `status` as they are, so they have to keep its spelling.
 */
const STATES = [
  ['', '全部状态'],
  ['pending', '待审批'],
  ['active', '已通过'],
  ['rejected', '已驳回'],
  ['disabled', '已停用'],
] as const;

const WARNING = '停用后该开发者所有 qz_dev 会话立即失效，不能再上传/送审。已发布应用不受影响，门面照常。';

/** The people who publish apps: who may, how many apps, and where these run. */
export function pageDevs(): View {
  let state = '';
  const people = loaded('加载开发者…', async (signal) => {
    const reply = await readDevelopers(signal);
    // Rows from an aborted read must not replace those of a newer one; after a failure the table
    // keeps what it had.
    if (reply.ok && !signal.aborted) {
      // `table` is a `const` further down, so this callback must not get here before `pageDevs`
      // has run past it.
      table.show(reply.data.devs);
      noteWaiting({ devs: reply.data.devs.filter(({ status }) => status === 'pending').length });
    }
    return reply;
  });
  const filter = ({ currentTarget }: Event) => {
    state = (currentTarget as HTMLSelectElement).value;
    table.redraw();
  };
  const table = dataTable<Developer>({
    label: '开发者',
    key: ({ id }) => id,
    search: '搜索名称 / 邮箱 / 手机号 / appId',
    filter: ({ status }) => !state || status === state,
    tools: () => html`
      <select aria-label="状态" @change=${filter}>
        ${STATES.map(([value, label]) => html`<option value=${value}>${label}</option>`)}
      </select>`,
    empty: () =>
      pageState({
        state: 'empty',
        text: '还没有开发者注册',
        more: '开发者可在 /market/dev/ 注册，或由使用者账号 SSO 自动开通',
      }),
    columns: [
      {
        title: '开发者',
        class: 'rest',
        value: ({ name, email, phone }) => `${name} ${email} ${phone}`,
        // Without a name the email becomes the heading, and the second line is left out so that
        // the same address isn't shown twice.
        cell: ({ name, email, phone }) => html`
          <div class="row"><b class="cut">${name || email}</b> <span class="hint">${phone || '无手机号'}</span></div>
          ${name && name !== email ? html`<div class="hint cut" title=${email}>${email}</div>` : nothing}`,
      },
      { title: '状态', cell: ({ status }) => personStatusPill(status) },
      { title: '额度（已用 / 总额）', cell: usage },
      { title: '环境 ID', class: 'code', cell: ({ envId }) => orDash(envId) },
      {
        title: '归属应用',
        value: ({ apps }) => apps.join(' '),
        cell: ({ apps }) => appChips(apps, people.value?.apps ?? []),
      },
      { title: '最近登录', cell: ({ lastLoginAt }) => dayAndTime(lastLoginAt) },
      {
        title: '操作',
        class: 'actions',
        // The link changes the address alone; `enter` then finds the id under `drawer` and opens
        // the details.
        cell: (dev) => html`
          <a class="button small" href="#/devs?drawer=${encodeURIComponent(dev.id)}">详情</a>
          ${decisionButtons(dev, { kind: 'devs', word: '开发者', warning: WARNING, load: people.load })}`,
      },
    ],
  });
  return {
    id: 'devs',
    label: '开发者管理',
    count: () => known.waiting.devs,
    enter({ query }) {
      // Nobody waits for the load, so the drawer may open before the list is there. That is why it
      // gets `people` itself and not its present value.
      void people.load();
      const id = query.get('drawer');
      if (id) openDeveloper(id, people);
    },
    draw: () => html`
      ${head(
        '开发者管理',
        `共 ${people.value?.devs.length ?? '…'} 位开发者 · 停用会让其 qz_dev 会话立即失效，已上架应用不受影响`,
        people.load,
      )}
      ${people.shown(() => table.element)}`,
  };
}

function usage(dev: Developer): TemplateResult {
  const [used, quota] = [dev.used ?? 0, quotaOf(dev)];
  // 3 used of 8 gives 37.5, rounded to 38%. 12 of 10 would give 120, and the cap keeps the bar
  // within its frame while it still counts as full and warns.
  const share = Math.min(100, Math.round((used / quota) * 100));
  return html`
    ${used} / ${quota}
    <span class="bar-share ${share >= 100 ? 'warn' : ''}"><i style="width:${share}%"></i></span>`;
}
