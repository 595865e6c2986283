/*
 * Builds the list of a developer's own apps as three tables, one per group of the answer. The
 * tables are made once with the screen; an answer only replaces their rows, and drawing places the
 * same table elements again. A refused session gets a page with ways out, while other failures go
 * to the general handler. Rows lead to the workbench of their app, and some also to wherever the
 * next action can be done.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { MyAppRow } from '#contracts/market-center';
import { myApps as view } from '#contracts/market-center-views';
import { type DataTable, dataTable, goTo, pageState, type Reply, twoLines } from '#kit';
import { card } from '../../shared/blocks.ts';
import { head, unreachable } from '../parts.ts';
import { notGathered, type Screen, screen } from '../screen.ts';
import { wayTo } from '../session.ts';
import { deployBadge, listingBadge, versionBadge } from '../words.ts';

/**
 * The first entry of a group is the key under which `took` looks up its rows in the answer, so it
 * has to match the contract. The order here is the order of the cards.
 */
const GROUPS = [
  ['todo', '需要我处理', '驳回与送审优先'],
  ['doing', '进行中', ''],
  ['listed', '已上架', ''],
] as const;

/** A developer's apps, by what they need. */
export function myApps(): Screen {
  // Made outside `shown`, so that a redraw reuses the tables instead of building new ones.
  const tables = GROUPS.map(([group, title, hint]) => ({ group, title, hint, table: appTable(title) }));
  return screen({
    from: () => [view],
    took({ groups }) {
      for (const { group, table } of tables) table.show(groups[group]);
    },
    shown: ({ dev, quota, env }) => html`
      ${head({
        title: '我的应用',
        line: `开发者 ${dev.name} · 额度 ${quota.used ?? 0}/${quota.total ?? 0}`,
        mode: '开发者可写',
      })}
      ${env.stale ? unreachable() : nothing}
      ${tables.map(({ title, hint, table }) => card({ title, hint, content: table.element }))}
      <p class="hint">只显示 owner=当前开发者的应用；越权访问他人应用仍返回 403 not_owner（沿用现有契约）。</p>`,
    // Only 401 and 403 mean the wrong session here. Anything else is passed on together with
    // `again`.
    failed: (reply, again) =>
      reply.status === 401 || reply.status === 403 ? notHere(reply) : notGathered('我的应用')(reply, again),
  });
}

function appTable(label: string): DataTable<MyAppRow> {
  return dataTable<MyAppRow>({
    label,
    // The id identifies a row, since a name may be empty.
    key: ({ appId }) => appId,
    open: { label: ({ name, appId }) => name || appId, run: ({ appId }) => goTo(placeOf(appId)) },
    columns: [
      {
        title: '应用',
        class: 'long',
        value: ({ name, appId }) => name || appId,
        // An app without a name shows its id on both lines.
        cell: ({ name, appId }) => twoLines(name || appId, appId),
      },
      { title: '版本', cell: ({ states }) => versionBadge(states.version.state, states.version.version) },
      { title: '部署', cell: ({ states }) => deployBadge(states.deploy.state) },
      { title: '市场', cell: ({ states }) => listingBadge(states.listing.state) },
      { title: '下一步', cell: ({ nextAction }) => `下一步：${nextAction.label || '—'}` },
      { title: '操作', class: 'actions', cell: ways },
    ],
    empty: '没有',
  });
}

/**
 * The id is encoded so that it stays one segment of the address: `a/b` becomes `#/my/a%2Fb`.
 */
const placeOf = (appId: string) => `#/my/${encodeURIComponent(appId)}`;

/**
 * The link to the details is there for every row; 去处理 appears only when the next action has an
 * address and `wayTo` gives a way for it.
 */
function ways({ appId, nextAction: { href } }: MyAppRow): TemplateResult {
  const way = href ? wayTo({ label: '去处理', href }) : null;
  return html`
    ${way ? html`<a class="button small" href=${way.href}>去处理</a>` : nothing}
    <a class="button small" href=${placeOf(appId)}>详情</a>`;
}

/**
 * 403 is told as an administrator's session and 401 as nobody being logged in. The server's own
 * message, if not empty, replaces the default explanation.
 */
function notHere({ status, message }: Reply<unknown>): unknown {
  return [
    head({ title: '我的应用', line: '开发者视图' }),
    pageState({
      state: 'forbidden',
      text: status === 403 ? '当前是管理员会话' : '还没有登录',
      more: message || '「我的应用」只对开发者开放。',
    }),
    html`
      <p class="row ways">
        <a class="button" href="/market/dev/">去开发者入口 →</a>
        <a class="button" href="#/apps">用管理员视图看全部应用 →</a>
      </p>`,
  ];
}

/** Where environments are asked for. */
export const environmentsElsewhere = () => [
  head({ title: '我的算力', line: '入口已移到客户端' }),
  pageState({
    state: 'empty',
    text: '算力环境请在客户端的「我的算力」里查看与申请',
    more: '提交申请后由环境管理员审批；管理员后台仍可从客户端进入「环境管理员后台」。',
  }),
];
