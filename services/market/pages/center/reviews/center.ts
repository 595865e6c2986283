/*
 * Runs the review desk: the queue of waiting versions on the left, the opened one on the right.
 * The address holds the choice as `open=appId@version`; entering reads it and starts two loads,
 * the summary for the queue and the detail for the open version. Drawing only reads what both have
 * brought so far. The opened detail gets `load` as well, so that it can refresh both sides after a
 * decision.
 */
import { html, type TemplateResult } from 'lit';
import {
  type CenterOverview,
  type CenterTodo,
  type ReviewDetail,
  reviewDetail as view,
} from '#contracts/market-center-views';
import { type Address, pageState, toast } from '#kit';
import { whyNot } from '../../calls/market.ts';
import { card } from '../../shared/blocks.ts';
import { summary, waitingReviews } from '../overview.ts';
import { empty, head } from '../parts.ts';
import { reading, type Screen } from '../screen.ts';
import { shortTime } from '../words.ts';
import { reviewDetail } from './detail.ts';

const SHOWN_REVIEWS = 10;

/** The versions that wait for their review, beside the one that is open. */
export function reviewCenter(): Screen {
  const found = reading<ReviewDetail>();
  // Empty means that nothing is open. Set by `enter` and read by both loading and drawing.
  let open = '';
  const load = async () => {
    summary.load(); // whatever was decided has left the queue
    if (!open) return;
    // Remembered across the wait, since another version may be opened meanwhile. A failure is then
    // reported only if it belongs to the version still open.
    const asked = open;
    const [appId = '', version = '-'] = open.split('@');
    await found.load(view, { appId, version });
    const { reply } = found;
    if (asked === open && reply && !reply.ok) toast(`审核详情不可用：${whyNot(reply)}`, 'bad');
  };
  return {
    enter({ query }: Address) {
      // Set before `load`, which reads it to know what to ask for.
      open = query.get('open') ?? '';
      // Not awaited: the page can be drawn while the answer is on its way.
      void load();
    },
    draw() {
      // A failed detail falls back to the invitation to choose, as the toast has already told the
      // reason. Without a reply yet, the page is still loading.
      const detail = () => {
        if (!open || (found.reply && !found.reply.ok)) return chooseOne;
        return found.reply?.ok ? reviewDetail(found.reply.data, load) : pageState({ state: 'loading' });
      };
      return html`
        ${head({ title: '审核中心', line: `待审 ${waitingReviews()} 个 · 审核员/管理员可操作`, mode: '可审核' })}
        <div class="review-desk ${open ? 'open' : ''}">
          <div>${queue(summary.value?.todos ?? [], open)} ${latest(summary.value?.recentReviews ?? [])}</div>
          <div>${detail()}</div>
        </div>`;
    },
  };
}

/**
 * Doesn't depend on any data, so one template serves every drawing.
 */
const chooseOne = card({
  title: '审核详情',
  content: empty('选一个待审版本', '从左侧队列点进来，或用深链 #/reviews?open=appId@version'),
});

function queue(todos: readonly CenterTodo[], open: string): TemplateResult {
  const waiting = todos.filter(({ kind }) => kind === 'review');
  const more = waitingReviews() - waiting.length;
  return card({
    title: '待审队列',
    hint: '最久在前',
    content: waiting.length
      ? html`
        <ul class="queue">${waiting.map((todo) => queued(todo, open))}</ul>
        ${more > 0 ? html`<p class="hint">另有 ${more} 个较新的版本，前面的审完后出现在这里</p>` : ''}`
      : empty('没有待审版本', '审核队列已清空'),
  });
}

function queued({ title, appId = '', version = '', ageHours }: CenterTodo, open: string): TemplateResult {
  // Compared with the open choice in its plain form, while the link encodes both halves and leaves
  // the `@` between them as the separator.
  const place = `${appId}@${version}`;
  return html`
    <li>
      <a class="button" href="#/reviews?open=${encodeURIComponent(appId)}@${encodeURIComponent(version)}"
        aria-current=${place === open ? 'true' : 'false'}>
        <b>${title}</b><span class="hint">${place}</span>
        <span class="hint">已等 ${ageHours}h <span class="tag warn">待审</span></span>
      </a>
    </li>`;
}

/**
 * Shows at most ten entries in the order they came, with the action as the raw value from the
 * record.
 */
function latest(reviews: CenterOverview['recentReviews']): TemplateResult {
  return card({
    title: '最近审核',
    hint: '近 10 条',
    content: reviews.length
      ? html`
        <ul class="lines">
          ${reviews
            .slice(0, SHOWN_REVIEWS)
            .map(
              ({ at, action, appId, version }) =>
                html`<li><span class="hint whole">${shortTime(at)}</span><span class="grow">${action} ${appId}@${version}</span></li>`,
            )}
        </ul>`
      : empty('暂无'),
  });
}
