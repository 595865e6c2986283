/*
 * Draws the progress of a deployment as an ordered list. stepList hands each step to stepRow,
 * which looks up the mark and the word for its state in STATES and adds evidence, error, duration
 * and a copy button where they exist. It keeps no state, so a changed step shows only when the
 * caller renders again.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { copyButton } from '../copy-button.ts';
import type { DeployStep } from './deploy-state.ts';

const STATES: Record<DeployStep['state'], { mark: string; text: string }> = {
  wait: { mark: '·', text: '等待' },
  active: { mark: '', text: '进行中' },
  ok: { mark: '✓', text: '成功' },
  bad: { mark: '✗', text: '失败' },
  skip: { mark: '—', text: '跳过' },
};

export function stepList(steps: DeployStep[]): TemplateResult {
  return html`<ol class="deploy-steps" aria-label="部署步骤">${steps.map(stepRow)}</ol>`;
}

function stepRow({ state, name, hint, evidence, error, ms }: DeployStep): TemplateResult {
  const { mark, text } = STATES[state];
  // The row can show evidence and error together, but the copy button gives only one text, and the
  // error goes first.
  const said = error || evidence;
  return html`
    <li class=${state}>
      <i aria-hidden="true">${mark}</i>
      <div class="grow">
        <b>${name}</b> <span>${text}</span> <span class="hint">${hint}</span>
        ${evidence ? html`<code>${evidence}</code>` : nothing}
        ${error ? html`<code class="fault">${error}</code>` : nothing}
      </div>
      ${state !== 'wait' && ms ? html`<span class="hint">${ms} ms</span>` : nothing}
      ${said ? copyButton(() => said, { look: 'small' }) : nothing}
    </li>`;
}
