/*
 * Makes the review page: figures, the queue beside the panel of the open version, and the latest
 * history. `open` and `panel` are shared by all that happens here. A click goes through `pick`,
 * which notes the version in the address; `enter` takes it from the address and loads, and
 * `follow` then matches it with the fresh rows. After a decision the page closes the panel, loads
 * again and leads the focus back to the queue.
 */
import { html, type TemplateResult } from 'lit';
import type { ReviewQueueRow } from '#contracts/market-admin';
import type { ReviewRecord } from '#contracts/market-apps';
import { noteInAddress, pageState, readAddress, statTiles, toast, type View } from '#kit';
import { loadReviewQueue } from '../../calls/admin.ts';
import { listReviews } from '../../calls/apps.ts';
import { hoursText } from '../../shared/texts.ts';
import { known, noteWaiting, page } from '../known.ts';
import { card, head, loaded, timeline } from '../parts.ts';
import { reviewPanel } from './panel.ts';
import { nameOf, reviewQueue } from './queue.ts';
import { historyEntry } from './texts.ts';

const LATEST = 50;

interface Reviews {
  /** Whoever has waited longest comes first. */
  rows: ReviewQueueRow[];
  history: (ReviewRecord & { appId: string; version: string })[];
}

/** Every version that waits for its review, and what was decided lately. */
export function pageReviews(): View {
  /** The waiting version that the address names, and where it is reviewed. */
  let open = '';
  let panel: HTMLElement | undefined;
  // Made once for the view, so that the filters last through redraws.
  const queue = reviewQueue(() => page.redraw());
  const found = loaded<Reviews>('加载审核队列…', async (signal) => {
    const [waiting, past] = await Promise.all([loadReviewQueue(signal), listReviews(signal)]);
    // Without the queue the load has failed; without the history it goes on, with an empty list.
    if (!waiting.ok) return { ...waiting, data: undefined };
    const { rows } = waiting.data;
    // A load that was given up must not change what is open by now.
    if (!signal.aborted) follow(rows);
    return { ...waiting, data: { rows, history: past.ok ? past.data.reviews.slice(0, LATEST) : [] } };
  });
  const leave = () => {
    open = '';
    panel = undefined;
    // A decision can come in after somebody has gone to another page, whose address has to stay as
    // it is.
    if (readAddress().path[0] === 'reviews') noteInAddress({ open: null });
  };
  const select = (row: ReviewQueueRow) => {
    const name = nameOf(row);
    // The panel holds the comment being typed, so a reload that finds the same version keeps it
    // instead of building another.
    if (panel && open === name) return;
    open = name;
    panel = reviewPanel(row, async () => {
      const isOpen = open === name; // else somebody looks at another one by now
      // Closed before the load: otherwise `follow` would miss the row and warn that the version is
      // gone, though it was decided right here.
      if (isOpen) leave();
      await found.load();
      // Put off to the next frame, to give the redraw with the new rows time to happen.
      if (isOpen) requestAnimationFrame(toNext);
    });
    page.redraw();
  };
  /** What was typed about a version stays as long as it waits. */
  const follow = (rows: readonly ReviewQueueRow[]) => {
    noteWaiting({ reviews: rows.length });
    const row = rows.find((row) => nameOf(row) === open);
    if (row) return select(row);
    if (open) toast('该版本已不在待审队列（可能已审核或状态已变）', 'warn');
    if (open) leave();
  };
  const pick = (row: ReviewQueueRow) => {
    noteInAddress({ open: nameOf(row) });
    select(row);
  };
  return {
    id: 'reviews',
    label: '审核中心',
    count: () => known.waiting.reviews,
    enter({ query }) {
      const wanted = query.get('open') ?? '';
      // Coming back to the same version keeps its panel. For another one the old panel goes at
      // once, and `follow` builds the new one when the rows are there.
      if (wanted !== open) panel = undefined;
      open = wanted;
      void found.load();
    },
    draw: () => html`
      ${head('审核中心', '左侧待审队列 · 右侧逐关证据与审批；打开只 dryRun，通过前页内确认', found.load)}
      ${found.shown(
        ({ rows, history }) => html`
          ${figures(rows, history)}
          <div class="review-desk">
            ${card({ title: '待审队列', hint: '最久在前', content: queue(rows, open, pick) })}
            ${panel ?? placeholder(rows.length)}
          </div>
          ${card({
            title: '审核历史',
            hint: '最近 50 条',
            content: history.length
              ? timeline(history.map(historyEntry))
              : pageState({ state: 'empty', text: '还没有审核记录' }),
          })}`,
      )}`,
  };
}

/** Whoever reviews one after another is where the next one is chosen, unless they went elsewhere meanwhile. */
function toNext(): void {
  const isAtNothing = document.activeElement?.matches('body, main > section'); // the button that was pressed is gone
  // With nothing open, the button with tabindex 0 is the first one that the filters show.
  if (isAtNothing) document.querySelector<HTMLElement>('.queue [tabindex="0"]')?.focus();
}

const placeholder = (waiting: number): TemplateResult =>
  pageState({
    state: 'empty',
    text: waiting ? '从左侧选择一个待审版本，查看逐关证据并审批' : '当前没有待审版本',
  });

function figures(rows: readonly ReviewQueueRow[], history: Reviews['history']): TemplateResult {
  // The 0 covers an empty queue, for which `Math.max` alone would give -Infinity.
  const longest = Math.max(0, ...rows.map(({ ageHours }) => ageHours));
  const today = new Date().toDateString();
  // Counts by the calendar day of the browser's own time zone, and only approvals and rejections.
  // It sees no more than the `LATEST` records kept by the load, so the figure ends at 50.
  const decided = history.filter(
    ({ action, at }) => (action === 'approve' || action === 'reject') && new Date(at).toDateString() === today,
  );
  return statTiles([
    { label: '待审版本', value: rows.length, note: '全部 review 状态版本', waits: rows.length > 0 },
    { label: '最久停留', value: longest ? hoursText(longest) : '0', note: '按 submit 记录计算' },
    { label: '今日已审', value: decided.length, note: '按审核记录时间统计' },
  ]);
}
