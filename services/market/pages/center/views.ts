/*
 * Builds the list of views for the role in `here`, and a catch-all for every other address. Each
 * entry joins a `Screen`, which knows how to enter and draw an address, with its place in the
 * navigation; `oneOf` first folds a list and its single items into one such screen. Entering a
 * view also points `page.reload` at it, so a later reload repeats the last entry. The role decides
 * the list at the time of the call, so `here` has to be filled in before.
 */
import { html } from 'lit';
import { type Address, pageState, type View } from '#kit';
import { oneApp } from './apps/app.ts';
import { appList } from './apps/list.ts';
import { oneEnvironment } from './environments/environment.ts';
import { environmentList } from './environments/list.ts';
import { environmentsElsewhere, myApps } from './my/list.ts';
import { workbench } from './my/workbench.ts';
import { overview, waitingReviews } from './overview.ts';
import { away, empty, head } from './parts.ts';
import { reviewCenter } from './reviews/center.ts';
import type { Screen } from './screen.ts';
import { here, mayOpen, page } from './session.ts';

/** What whoever works here finds in the navigation, and what every other address says. */
export function viewsHere(): View[] {
  const all: View[] = [
    view('总览', 'overview', '运营总览', overview),
    view('应用', 'apps', '应用管理', oneOf(appList(), oneApp())),
    { ...view('应用', 'reviews', '审核中心', reviewCenter()), count: waitingReviews },
    view('应用', 'catalog', '分类与推荐位', later('catalog')),
    view('我的', 'my', '我的应用', oneOf(myApps(), workbench(), { env: environmentsElsewhere })),
    view('人', 'people', '开发者与使用者', later('people')),
    view('环境', 'env', '环境总览', oneOf(environmentList(), oneEnvironment())),
    view('系统', 'audit', '审计与合规', later('audit')),
    view('系统', 'settings', '系统设置', later('settings')),
  ];
  // Taken before the list is narrowed to the role, so that a view which exists but is closed can
  // be told from an address that doesn't exist.
  const known = all.map(({ id }) => id);
  const elsewhere: View = {
    id: '*',
    label: '应用中心',
    // For a developer, `#/people` is known and gets refused, while `#/nowhere` is an unknown page.
    // A reviewer is refused in both cases.
    draw: ({ path }) => (here.role === 'reviewer' || known.includes(path[0]!) ? refused() : unknownPage(path)),
  };
  // The catch-all bypasses `mayOpen`, which would turn `*` down for everybody but an
  // administrator.
  return [...all.filter(({ id }) => mayOpen(id)), elsewhere];
}

const view = (group: string, id: string, label: string, { enter, draw }: Screen): View => ({
  group,
  id,
  label,
  enter(address) {
    // Replaced at each entry and bound to that address. Calling the screen's `enter` directly
    // reads the data anew without the scrolling below.
    page.reload = () => enter(address);
    document.querySelector('.console > main > section:not([hidden])')?.scrollTo(0, 0);
    enter(address);
  },
  draw,
});

/** A list, and below its address each of what it names. `fixed` names are none of these. */
function oneOf(list: Screen, one: Screen, fixed: Record<string, () => unknown> = {}): Screen {
  // Looks at the second part of the path: `#/apps` gives the list, `#/apps/pump` the single
  // screen. A fixed name goes before an item of that name, so `#/my/env` never reaches the
  // workbench. `Object.hasOwn` keeps inherited names such as `constructor` from passing for fixed
  // ones.
  const screenAt = ({ path: [, id] }: Address): Screen => {
    if (!id) return list;
    return Object.hasOwn(fixed, id) ? { enter() {}, draw: fixed[id]! } : one;
  };
  // The screen is chosen anew from the address at each call, so no choice is remembered that could
  // differ between entering and drawing.
  return {
    enter: (address) => screenAt(address).enter(address),
    draw: (address) => screenAt(address).draw(address),
  };
}

const LATER = {
  catalog: ['分类与推荐位', '分类、标签、推荐位（≤6）、公告、搜索词、可见范围；改完能在后台预览门面效果。'],
  people: ['开发者与使用者', '开发者申请审批、配额、停用；使用者列表、应用授权、数据 KEY；双签与审计。'],
  audit: ['审计与合规', '按人/动作/对象/时间检索，看 before/after，导出 CSV（等保留档）。'],
  settings: ['系统设置', '审核关卡开关与顺序、环境连接、市场策略、通知渠道；危险项二次确认。'],
} as const;

/** What the market's console does, and this page doesn't. */
function later(id: keyof typeof LATER): Screen {
  const [title, text] = LATER[id];
  return {
    enter() {},
    draw: () => html`
      ${head({ title, line: '阶段 4 实现', mode: '占位' })}
      ${empty('本页在阶段 4 实现', text)}
      <p class="row ways">现在请用市场控制台：${away('打开旧控制台 →', '/market/console/')}</p>`,
  };
}

function refused(): unknown {
  const reviewer = here.role === 'reviewer';
  const more = reviewer
    ? '审核员请用「审核中心」；管理员请用 /market/console/ 登录。'
    : '开发者请用「我的应用」；管理员请用 /market/console/ 登录后再来。';
  return html`
    ${head({ title: '需要更高权限', line: reviewer ? '审核员视图只开放总览与审核中心' : '当前是开发者会话' })}
    ${pageState({ state: 'forbidden', text: '这一页当前角色不可用', more })}
    <p class="row ways">
      ${reviewer ? html`<a class="button primary" href="#/reviews">去审核中心 →</a>` : html`<a class="button primary" href="#/my">去我的应用 →</a>`}
      <a class="button" href="/market/console/">管理员登录 →</a>
    </p>`;
}

/**
 * Reviewers don't get here, as the catch-all refuses them first; whoever isn't an administrator is
 * therefore a developer, whose start is `#/my`.
 */
const unknownPage = (path: Address['path']) => html`
  ${head({ title: '页面不存在', line: `#${path.join('/')}` })}
  ${empty('没有这个地址', here.role === 'admin' ? html`<a href="#/overview">回运营总览</a>` : html`<a href="#/my">回我的应用</a>`)}`;
