/*
 * Draws the opening view from two sources: the market's own overview, kept by `numbers`, and the
 * counts from other services, kept by `elsewhere`. Entering the view or refreshing it asks both at
 * once, and each redraws the page when its answer comes. The overview also goes into the shared
 * `known`, from which the heading, the system state and the review tile read. Everything below the
 * heading waits for the first good overview, even if the other counts were faster.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { AdminOverview, AdminTodo, RecentReview } from '#contracts/market-admin';
import { dayAndTime, facts, pageState, statTiles, statusTag, type View } from '#kit';
import { loadOverview } from '../../calls/admin.ts';
import { REVIEW_ACTION_LABEL, textOf } from '../../shared/labels.ts';
import { pill } from '../../shared/pills.ts';
import { hoursText } from '../../shared/texts.ts';
import { known, takeOverview } from '../known.ts';
import { card, head, loaded, timeline } from '../parts.ts';
import { todos, todoTiles } from './todos.ts';

/**
 * The texts in `queue` name the same 5 in words and have to change with it.
 */
const SHOWN = 5;

/** What the console opens with: how much there is, and what waits for somebody. */
export function pageOverview(): View {
  const elsewhere = todos();
  // `takeOverview` redraws by itself before `loaded` has stored the value, so a good answer draws
  // the page twice: first with the new `known`, then with the new figures.
  const numbers = loaded('加载概览…', async (signal) => {
    const reply = await loadOverview(signal);
    if (reply.ok) takeOverview(reply.data);
    return reply;
  });
  // Settles when the slower of the two is done, which is what the refresh button waits for.
  const load = () => Promise.all([numbers.load(), elsewhere.load()]);
  return {
    id: 'overview',
    label: '概览',
    enter: () => void load(),
    draw: () => html`
      ${head('概览', `环境 ${known.environmentId || '—'} · 市场 ${known.version || '—'} · 统一账号（ops / admin）`, load)}
      ${numbers.shown(
        ({ counts, todos: waiting, recentReviews }) => html`
          ${figures(counts)}
          ${card({
            title: '待办',
            hint: '数据来自现有接口 · 点击直达',
            content: todoTiles(elsewhere.waiting),
          })}
          <div class="halves">${queue(waiting)}${systemState()}</div>
          ${latestReviews(recentReviews)}`,
      )}`,
  };
}

/**
 * A count that the reply leaves out is shown as 0 and doesn't mark its tile as waiting.
 */
function figures(counts: Partial<AdminOverview['counts']>): TemplateResult {
  const { reviewVersions = 0, publishedApps = 0, devs = 0, pendingDevs = 0, users = 0, pendingUsers = 0 } = counts;
  return statTiles([
    { label: '待审核版本', value: reviewVersions, note: '送审中，等待审核', waits: reviewVersions > 0 },
    { label: '已上架应用', value: publishedApps, note: '至少一个已发布版本' },
    { label: '开发者', value: devs, note: `待批 ${pendingDevs} 位`, waits: pendingDevs > 0 },
    { label: '使用者', value: users, note: `待批 ${pendingUsers} 位`, waits: pendingUsers > 0 },
  ]);
}

function queue(waiting: readonly AdminTodo[]): TemplateResult {
  // Filtering comes before cutting: if three other entries stand ahead of four reviews, all four
  // reviews are shown, while cutting to 5 first would leave two.
  const rows = waiting.filter(({ kind }) => kind === 'review').slice(0, SHOWN);
  const more = '新送审的版本会出现在这里，最多显示 5 条';
  return card({
    title: '待审队列',
    hint: '最多 5 条 · 点击「去审核」',
    content: rows.length
      ? html`<ul class="lines">${rows.map(queued)}</ul>`
      : pageState({ state: 'empty', text: '待审队列已清空', more }),
  });
}

const queued = ({ title, ageHours, appId, href }: AdminTodo) => html`
  <li>
    ${pill('review', '待审')}
    <div class="grow">
      ${title}
      <div class="hint">已停留 ${hoursText(ageHours)}${appId ? html` · <code>${appId}</code>` : nothing}</div>
    </div>
    <a class="button small" href=${href}>去审核</a>
  </li>`;

function systemState(): TemplateResult {
  // Read anew at each drawing. Version and environment may come from the health reply or from the
  // overview, whichever was taken over last; the health tag stays at 未探测 until a health reply that
  // names a service has come.
  const { health, version, environmentId } = known;
  return card({
    title: '系统状态',
    hint: '只读',
    content: facts([
      ['市场版本', version],
      ['环境 ID', environmentId],
      ['健康检查', health?.service ? statusTag('ok', '正常') : statusTag('plain', '未探测')],
      ['contractsVersion', health?.contractsVersion],
    ]),
  });
}

/**
 * Nothing is cut here: the list is as long as the reply makes it, and the 8 stands in the hint
 * alone.
 */
function latestReviews(reviews: readonly RecentReview[]): TemplateResult {
  return card({
    title: '最近审核操作',
    hint: '最近 8 条',
    content: reviews.length ? timeline(reviews.map(reviewed)) : pageState({ state: 'empty', text: '还没有审核操作' }),
  });
}

/**
 * From the action to the code that `pill` takes. A new action needs its entry here, since the
 * lookup has no fallback.
 */
const ACTION_CODE = { approve: 'ok', reject: 'danger', offline: 'offline', submit: 'dev' };

const reviewed = ({ action, appId, version, at, checksFailed, comment }: RecentReview) => html`
  ${pill(ACTION_CODE[action], textOf(REVIEW_ACTION_LABEL, action))}
  <div class="grow">
    ${appId}@${version}
    <div class="hint">${dayAndTime(at)}${checksFailed > 0 ? ` · 硬关失败 ${checksFailed}` : ''}</div>
    ${comment ? html`<p>${comment}</p>` : nothing}
  </div>`;
