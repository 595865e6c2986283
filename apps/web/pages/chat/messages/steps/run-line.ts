import { html, nothing, type TemplateResult } from 'lit';
import type { TimelineStep } from './chat-runview.ts';
import { stepsHtml } from './step-rows.ts';

/** What a turn does, or did. */
export interface Run {
  text: string;
  time: string;
  /** An error may be reported in a turn that goes on. */
  mark: '' | 'done' | 'failed' | 'stopped';
  steps: TimelineStep[];
  /** Whether the steps are shown; undefined until the reader has asked for them. */
  open?: boolean;
  /** The page learned of it when the turn was over. */
  restored?: boolean;
}

const MARKS = { '': '', done: 'done', failed: 'failed', stopped: 'failed stopped' };

/** One line, under which the steps unfold. */
export function runLineHtml({ text, time, mark, steps, open, restored }: Run, toggle?: () => void): TemplateResult {
  const look = [MARKS[mark], restored && 'restore', steps.length > 0 && 'has-detail'].filter(Boolean).join(' ');
  return html`<button
      type="button"
      class="run-line ${look}"
      title="点击查看执行过程"
      aria-expanded=${open === true}
      @click=${steps.length > 0 ? toggle : nothing}
    >
      <span class="dot run-dot"></span><span class="run-text">${text}</span><span class="run-time">${time}</span>
    </button>
    <div class="run-detail" ?hidden=${!open}>${open === undefined ? nothing : stepsHtml(steps)}</div>`;
}

/** The inside of an assistant bubble whose turn begins: what it is doing, and room for the answer. */
export function runViewHtml(head: unknown, actions: unknown, text = '正在分析请求…'): TemplateResult {
  return html`${head} ${runLineHtml({ text, time: '', mark: '', steps: [] })}
    <div class="msg-approvals" role="group" aria-label="需要审批" hidden></div>
    <div class="body"></div>
    <div class="meta"></div>
    ${actions}`;
}
