/*
 * Draws what has happened to a request as an ordered list, one item for each step with its label,
 * time, person and note. The steps and their order come from `envRequestHistory`; here they only
 * get words and a tone.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { type EnvRequest, type EnvRequestStep, envRequestHistory } from '#contracts/market-environments';
import { exactTime, type Tone } from '#kit';

/**
 * A new action in the contract fails the type check until it has a label and tone here.
 */
const REQ_ACTION: Record<EnvRequestStep['action'], readonly [label: string, tone: Tone]> = {
  create: ['提交申请', 'plain'],
  resubmit: ['修改后重新提交', 'warn'],
  reject: ['驳回', 'bad'],
  approve: ['通过并创建环境', 'ok'],
  approve_failed: ['通过失败（保持待审批）', 'bad'],
  cancel: ['撤回申请', 'plain'],
  abandon: ['废弃关单', 'bad'],
};

/** What has happened to a request, oldest first. */
export function requestHistory(request: EnvRequest): TemplateResult {
  return html`<ol class="history">${envRequestHistory(request).map(step)}</ol>`;
}

function step({ action, at, by, note }: EnvRequestStep): TemplateResult {
  // An action that the service sends but this page doesn't know appears under its raw name.
  const [label, tone] = REQ_ACTION[action] ?? [action, 'plain'];
  return html`
    <li>
      <span class="state ${tone}"><i class="mark"></i></span>
      <div>
        ${label} <span class="hint">${exactTime(at)}${by && ` · ${by}`}</span>
        ${note ? html`<p>${note}</p>` : nothing}
      </div>
    </li>`;
}
