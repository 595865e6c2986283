import { html, nothing, type TemplateResult } from 'lit';
import { cutPoints } from '#common/text';
import { type CenterOverview, type CenterTodo, centerOverview, type Viewed } from '#contracts/market-center-views';
import { orDash, pageState, readAddress, statTiles } from '#kit';
import { card } from '../shared/blocks.ts';
import { REVIEW_ACTION_LABEL, textOf } from '../shared/labels.ts';
import { banner, empty, head, unreachable } from './parts.ts';
import { notGathered, screen } from './screen.ts';
import { wayTo } from './session.ts';
import { secondTime, shortTime } from './words.ts';

/** What the market told last of all there is. The review center and the navigation work from it too. */
let known: Viewed<CenterOverview> | null = null;

/**
 * The only place that sets `known`. A failed request leaves the former value standing.
 */
export const overview = screen({
  from: () => [centerOverview],
  took(value) {
    known = value;
  },
  shown,
  failed: notGathered('运营总览'),
});

/**
 * A getter, so that importers see the present value at each reading and not the null from when the
 * module was loaded.
 */
export const summary = {
  get value() {
    return known;
  },
  // Goes through the screen's own `enter`, so that the answer takes the usual way into `known`.
  load: () => overview.enter(readAddress()),
};

/**
 * Gives 0 until the first answer has arrived, so 0 doesn't prove an empty queue.
 */
export const waitingReviews = () => known?.counts.reviewVersions ?? 0;

const SHOWN_TODOS = 9;
const SHOWN_REVIEWS = 8;
const OF_DEVELOPERS = ['dev_pending', 'dev_apply'];

function shown({ asOf, counts, todos, recentReviews, env }: Viewed<CenterOverview>): TemplateResult {
  // Cut before it is split, so the three cards share nine entries. If the first nine are all
  // reviews, the other two cards say that nothing waits.
  const first = todos.slice(0, SHOWN_TODOS);
  const reviews = first.filter(({ kind }) => kind === 'review');
  const ofDevelopers = first.filter(({ kind }) => OF_DEVELOPERS.includes(kind));
  const others = first.filter((todo) => !reviews.includes(todo) && !ofDevelopers.includes(todo));
  // The notice needs both a stale answer and no total. Stale data that still has a total is shown
  // as figures instead.
  return html`
    ${head({ title: '运营总览', line: `数据截至 ${secondTime(asOf)} · 环境类型：建环境时手选`, mode: '只读' })}
    ${env.stale && !env.total ? unreachable() : nothing}
    ${figures(counts, env)}
    <div class="todo-cards">
      ${todoCard('待审版本', reviews, counts.reviewVersions)}
      ${todoCard('待批开发者 / 额度', ofDevelopers)}
      ${todoCard('其他待办', others)}
    </div>
    <div class="halves">${latestReviews(recentReviews)}${environmentHealth(env)}</div>`;
}

/**
 * The tile for environments gets null instead of `0/0` when nothing could be read. With 3 running
 * of 5 it shows `3/5`.
 */
function figures(counts: CenterOverview['counts'], env: CenterOverview['env']): TemplateResult {
  const { apps, publishedApps, reviewVersions, devs, pendingDevs, pendingUsers, downloads } = counts;
  return html`
    <div class="figures">${statTiles([
      { label: '应用总数', value: apps, note: `上架 ${orDash(publishedApps)}` },
      { label: '待审版本', value: reviewVersions, note: '最久在前' },
      { label: '开发者', value: devs, note: `待批 ${pendingDevs ?? 0}` },
      { label: '待批使用者', value: pendingUsers, note: '统一账号' },
      { label: '下载总量', value: downloads, note: '全部版本累计' },
      // counts of what could not be read are no zeros
      env.stale && !env.total
        ? { label: '环境', value: null, note: '宿主在线 —' }
        : {
            label: '环境',
            value: `${env.running}/${env.total}`,
            note: `宿主在线 ${env.hostsOnline}/${env.hostsTotal}`,
          },
    ])}</div>`;
}

/** `all`: not everything that waits may be among what was told. */
function todoCard(title: string, todos: readonly CenterTodo[], all = todos.length): TemplateResult {
  // The hint is the full count if one was given: with 12 waiting reviews of which 9 are listed it
  // says 12. The other two cards count only their own entries.
  return card({
    title,
    hint: all,
    content: todos.length
      ? html`<ul class="lines">${todos.map(todoLine)}</ul>`
      : pageState({ state: 'empty', text: '没有待处理项' }),
  });
}

function todoLine({ title, appId, href, ageHours }: CenterTodo): TemplateResult {
  // `wayTo` may give no way, and then the title stands as plain text.
  const way = wayTo({ label: title || appId || '', href });
  // Tests for undefined rather than for truth, so an age of 0 is still shown as `0h`.
  return html`
    <li>
      <span class="grow">${way ? html`<a href=${way.href}>${way.label}</a>` : title || appId}</span>
      ${ageHours === undefined ? nothing : html`<span class="hint">${ageHours}h</span>`}
    </li>`;
}

/**
 * Keeps the first eight in the order they came, and cuts a comment after 40 so that an entry stays
 * short.
 */
function latestReviews(reviews: CenterOverview['recentReviews']): TemplateResult {
  return card({
    title: '最近审核动态',
    hint: '来自版本审核记录',
    content: reviews.length
      ? html`
        <ul class="lines">
          ${reviews.slice(0, SHOWN_REVIEWS).map(
            ({ at, by, action, appId, version, comment }) => html`
              <li>
                <span class="hint whole">${shortTime(at)}</span>
                <span class="grow"><b>${by}</b> ${textOf(REVIEW_ACTION_LABEL, action)} ${appId}@${version}${comment ? ` · ${cutPoints(comment, 40)}` : nothing}</span>
              </li>`,
          )}
        </ul>`
      : empty('还没有审核记录'),
  });
}

/**
 * Stricter than the tile above: any stale answer replaces all numbers by the notice, even if a
 * total is known. For a fresh answer, missing counts read 0, but missing vCPU values read as a
 * dash.
 */
function environmentHealth(env: CenterOverview['env']): TemplateResult {
  const { stale, running, total, usage, quota, openAlerts, hostsOnline, hostsTotal } = env;
  const way = wayTo({ label: '环境总览', href: '#/env' });
  return card({
    title: '环境健康',
    tools: way ? html`<a href=${way.href}>${way.label}</a>` : nothing,
    content: stale
      ? banner('info', '环境段不可达（stale）：配额/宿主/告警数据暂不可用；市场侧数据不受影响。')
      : html`
        <p><b>运行中环境 ${running ?? 0} / ${total ?? 0}</b></p>
        <ul class="lines">
          <li>vCPU 已用 ${orDash(usage?.vcpu)}/${orDash(quota?.vcpu)}</li>
          <li>未恢复告警 ${openAlerts ?? 0}</li>
          <li>宿主在线 ${hostsOnline ?? 0}/${hostsTotal ?? 0}</li>
        </ul>`,
  });
}
