import { html, nothing, type TemplateResult } from 'lit';
import type { TimelineStep } from './chat-runview.ts';

/** The rows of a timeline; `nothing` when there is no step. */
export function stepsHtml(steps: TimelineStep[]): TemplateResult | typeof nothing {
  return steps.length ? html`` : nothing;
}

/** The inside of an assistant bubble whose turn runs. */
export function runViewHtml(head: TemplateResult, actions: TemplateResult, text = '正在分析请求…'): TemplateResult {
  return html`${head}
    <div class="run-line" title="点击查看执行过程">
      <span class="run-dot"></span><span class="run-text">${text}</span><span class="run-time"></span>
    </div>
    <div class="run-detail" hidden></div>
    <div class="msg-approvals" role="group" aria-label="需要审批" hidden></div>
    <div class="body"></div>
    <div class="meta"></div>
    ${actions}`;
}

/** Once a question is answered no run line may go on saying that it waits. */
export function runTextHintMaybe(): void {}
