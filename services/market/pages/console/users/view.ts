/*
 * Builds the page that lists all accounts. Entering it starts the load; the accounts go to the
 * table, the number still waiting goes to the console's shared state, and the apps serve to label
 * what each account may use. A `drawer` parameter in the address also opens the details of one
 * account, which share the same loaded data, so that a decision or a save there refreshes this
 * table too.
 */
import { html, type TemplateResult } from 'lit';
import type { PersonStatus, PublicUser } from '#contracts/market-people';
import { dataTable, dayAndTime, pageState, twoLines, type View } from '#kit';
import { requestedDevPill, rolePill, servicesInline } from '../../shared/pills.ts';
import { known, noteWaiting } from '../known.ts';
import { head, loaded } from '../parts.ts';
import { appChips } from '../people/apps.ts';
import { decisionButtons, personStatusPill } from '../people/decisions.ts';
import { openUser } from './drawer.ts';
import { readUsers } from './records.ts';

/** Sorted by state, whoever waits for a decision comes first. */
const ORDER: readonly PersonStatus[] = ['pending', 'active', 'disabled', 'rejected'];

/** Everybody's account: who may sign in, where they may work and which apps they may use. */
export function pageUsers(): View {
  const people = loaded('加载使用者…', async (signal) => {
    const reply = await readUsers(signal);
    // An aborted load must not overwrite the rows or the count of a newer one. `table` is declared
    // further down, but is read only after the await.
    if (reply.ok && !signal.aborted) {
      table.show(reply.data.users);
      // Counted from the rows just read, so the number in the navigation follows each reload.
      noteWaiting({ users: reply.data.users.filter(({ status }) => status === 'pending').length });
    }
    return reply;
  });
  const table = dataTable<PublicUser>({
    label: '使用者',
    // Identifies a row by its account, not by its position, which changes with sorting.
    key: ({ id }) => id,
    pageSize: Number.MAX_SAFE_INTEGER, // everybody, so that the browser's own search finds them
    empty: () =>
      pageState({
        state: 'empty',
        text: '还没有使用者注册',
        more: '使用者可在 /market/user/ 注册，经管理员批准后才可登录',
      }),
    columns: [
      {
        title: '使用者',
        class: 'rest',
        value: ({ name, username, email }) => name || username || email,
        cell: ({ name, username, email, phone }) => html`
          <div class="row"><b class="cut">${name || username || email}</b> <span class="hint">${phone || '无手机号'}</span></div>
          <div class="hint cut" title=${email}>${username || '—'} · ${email}</div>`,
      },
      {
        title: '角色',
        cell: (user) => html`${rolePill(user.role, user.builtin)} ${requestedDevPill(user)}`,
      },
      { title: '状态', value: ({ status }) => ORDER.indexOf(status), cell: ({ status }) => personStatusPill(status) },
      { title: '审批结果', class: 'result', cell: approvalProgress },
      {
        title: '服务权限',
        class: 'rights',
        // Splits at the space after each dot and leaves the dot with the text before it: `A · B`
        // becomes `A ·` and `B`. Each right is then a span of its own, with a space between for
        // the line to break at.
        cell: ({ services }) =>
          servicesInline(services)
            .split(/(?<= ·) /)
            .map((right) => html`<span class="whole">${right}</span> `),
      },
      {
        title: '可用应用',
        // Before the apps are known, or when they could not be read, the chips get an empty list
        // and have just the ids to go by.
        cell: ({ appIds }) => (appIds.length ? appChips(appIds, people.value?.apps ?? []) : '无'),
      },
      {
        title: '最近登录',
        value: ({ lastLoginAt }) => lastLoginAt,
        cell: ({ lastLoginAt }) => dayAndTime(lastLoginAt),
      },
      {
        title: '操作',
        class: 'actions',
        // The details link changes the address instead of opening the drawer itself, so an open
        // drawer can be linked to. The id is encoded because it stands in a query.
        cell: (user) => html`
          <a class="button small" href="#/users?drawer=${encodeURIComponent(user.id)}">详情</a>
          ${user.builtin ? '' : decisionButtons(user, { kind: 'users', word: '使用者', load: people.load })}`,
      },
    ],
  });
  return {
    id: 'users',
    label: '使用者与授权',
    // Comes from the shared state and not from this page's rows, so it can be there before the
    // page is entered.
    count: () => known.waiting.users,
    enter({ query }) {
      // Not awaited: the drawer below opens at once and fills when the accounts arrive.
      void people.load();
      const id = query.get('drawer');
      if (id) openUser(id, people);
    },
    draw: () => html`
      ${head(
        '使用者与授权',
        `共 ${people.value?.users.length ?? '…'} 个账号（含内置 ops/admin）· 未勾选任何应用 = 一个都不能用`,
        people.load,
      )}
      ${people.shown(() => table.element)}`,
  };
}

/**
 * Rejection is tested first, so a decision date cannot make a rejected account look approved.
 * Empty parts are left out: no decider and the reason `x` give 「已驳回 · x」. An active account
 * without a date still counts as approved.
 */
function approvalProgress({ status, decidedAt, decidedBy, rejectReason }: PublicUser): TemplateResult | string {
  if (status === 'rejected') return ['已驳回', decidedBy, rejectReason].filter(Boolean).join(' · ');
  if (decidedAt) return twoLines(html`${dayAndTime(decidedAt)} <span class="done">✓</span>`, decidedBy || '管理员');
  return status === 'active' ? '已通过' : '待审批（一人通过即生效）';
}
