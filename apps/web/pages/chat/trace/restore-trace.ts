import { html, render } from 'lit';
import type { JobStatus } from '#contracts/chat';
import { fetchJobSummary, latestJob } from '../../data/chat/chat.ts';
import { S } from '../chat-state.ts';
import {
  approvalsFromSteps,
  elapsedText,
  followSoon,
  mergeApprovals,
  stepsFromSnapshot,
  stepsHtml,
  type TimelineStep,
  traceJson,
} from '../messages/index.ts';
import { offerDetails } from './run-trace.ts';

/** Shows in a bubble of the history what its turn did, and gives the number of steps. A bubble is never drawn on twice. */
export function paintTrace(
  bubble: HTMLElement | null | undefined,
  steps: TimelineStep[],
  { elapsedMs = 0, status = 'done' as JobStatus } = {},
): number {
  if (!bubble || steps.length === 0 || bubble.querySelector('.run-detail')) return 0;
  const stopped = status === 'cancelled';
  const failed = status === 'error' || (!stopped && steps.some((step) => step.status === 'error'));
  const word = stopped ? '已停止' : status === 'error' ? '执行失败' : failed ? '已完成（有步骤失败）' : '已完成';
  const place = document.createElement('div');
  place.className = 'restored-run';
  const toggle = ({ currentTarget }: Event) => {
    const line = currentTarget as HTMLElement;
    const detail = line.nextElementSibling as HTMLElement;
    detail.hidden = !detail.hidden;
    line.ariaExpanded = String(!detail.hidden);
  };
  render(
    html`<button type="button" class="run-line done restore has-detail ${stopped ? 'stopped' : failed ? 'failed' : ''}"
        title="点击查看执行过程" aria-expanded="false" @click=${toggle}>
        <span class="dot run-dot"></span>
        <span class="run-text">${word} · 过程可展开（${steps.length} 步）</span>
        <span class="run-time">${elapsedText(elapsedMs)}</span>
      </button>
      <div class="run-detail" hidden>${stepsHtml(steps)}</div>`,
    place,
  );
  bubble.insertBefore(place, bubble.querySelector('.body'));
  offerDetails(bubble, () => traceJson(steps));
  mergeApprovals(bubble, approvalsFromSteps(steps));
  followSoon();
  return steps.length;
}

/** After a page was loaded again: shows how the last answer came about, as long as the gateway remembers its job. */
export async function restoreTraceForSession(sessionId: string): Promise<number> {
  if (!sessionId || S.busy || S.activeJobId) return 0;
  const bubble = [...document.querySelectorAll<HTMLElement>('#msgs > .msg.bot')].at(-1);
  if (!bubble || bubble.querySelector('.run-detail')) return 0;
  const latest = (await latestJob(sessionId)).data?.job;
  if (!latest) return 0;
  const job = (await fetchJobSummary(latest.id, { snapshot: true })).data?.job;
  if (S.sessionId !== sessionId || !job?.snapshot) return 0;
  const { elapsedMs, status } = latest;
  return paintTrace(bubble, stepsFromSnapshot(job.snapshot.tools, 0, { nowT: elapsedMs }), { elapsedMs, status });
}
