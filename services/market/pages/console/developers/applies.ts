import { html, nothing, type TemplateResult } from 'lit';
import type { DevApply } from '#contracts/market-people';
import { APPLY_STATUS_LABEL, textOf } from '../../shared/labels.ts';
import { pill } from '../../shared/pills.ts';

/** What became of a developer's wish. The market itself settles one that a new quota covers. */
export function applyStatusPill({ status = 'pending', decidedBy }: DevApply): TemplateResult {
  const code = status === 'approved' || status === 'rejected' ? status : 'pending';
  return html`
    ${pill(code, textOf(APPLY_STATUS_LABEL, status))}
    ${decidedBy === 'system' ? html`<div class="hint">系统结单</div>` : nothing}`;
}
