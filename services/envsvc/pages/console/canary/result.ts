/*
 * Turns the reply to a canary plan into a banner, facts, batches, rollbacks, any steps and the
 * plan as JSON. The plan is read from the reply even when the call failed, so one that went wrong
 * is still shown in detail; without a plan id only the error text is left. The smaller functions
 * each format one part of the record and keep no state.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { PlanRecord, PlanReply } from '#contracts/environment-releases';
import { facts, type Reply, statusTag } from '#kit';
import { errText } from '../api.ts';
import { outcomeTag, stepRows } from '../steps.ts';
import { msText, timeText } from '../words.ts';

export function planResult(reply: Reply<PlanReply>): TemplateResult {
  // The data has two shapes: a wrapper with `plan` and `steps`, or the plan itself, which then
  // counts as having no steps. Without data `plan` is empty, and the next line catches that.
  const { plan, steps } = reply.data && 'plan' in reply.data ? reply.data : { plan: reply.data, steps: [] };
  if (!plan?.planId) return html`<p class="notice bad" role="alert">${errText(reply)}</p>`;
  const { planId, ok, durationMs, vmIds = [], failedVmId, batches = [], rollbacks = [] } = plan;
  // The warning with the error text appears only when both the reply and the plan say they failed;
  // the banner goes by the plan alone.
  return html`
    ${!reply.ok && !ok ? html`<p class="notice warn">${errText(reply)}</p>` : nothing}
    <div class="notice ${ok ? 'ok' : 'bad'}" role="status">
      <div>
        <strong>${ok ? '灰度计划成功' : '灰度计划失败'} · ${planId || '—'}</strong>
        <div>${msText(durationMs)} · ${vmIds.length} 个目标</div>
        ${failedVmId ? html`<div>失败环境 ${failedVmId}</div>` : nothing}
      </div>
    </div>
    ${planFacts(plan)}
    <h3>批次扩散</h3>
    ${batches.length ? batches.map(batchRow) : html`<p class="hint">没有需要扩散的批次。</p>`}
    <h3>回滚记录</h3>
    ${rollbacks.length ? rollbacks.map(rollbackRow) : html`<p class="hint">未触发回滚。</p>`}
    ${steps.length ? html`<h3>Canary 步骤</h3>${stepRows(steps)}` : nothing}
    <details><summary>原始 JSON（排错用）</summary><pre tabindex="0">${JSON.stringify(plan, null, 2)}</pre></details>`;
}

/**
 * The canary's id comes from its own record when there is one, and otherwise from `canaryVmId`.
 */
function planFacts({ planId, at, appId, version, canary, canaryVmId, batchSize, vmIds }: PlanRecord): TemplateResult {
  const failedAt = canary?.failedAt ? `（失败于 ${canary.failedAt}）` : '';
  return facts([
    ['计划 ID', planId],
    ['时间', timeText(at)],
    ['应用', `${appId || '—'} @ ${version || '—'}`],
    ['Canary', `${canary?.vmId || canaryVmId || '—'} · ${canary?.ok ? '成功' : '失败'}${failedAt}`],
    ['批次大小', batchSize],
    ['目标环境', vmIds?.join(', ')],
  ]);
}

/**
 * The index starts at 0 and the label at 1, so the first batch reads 第 1 批.
 */
function batchRow({ ok, results }: PlanRecord['batches'][number], index: number): TemplateResult {
  return html`
    <div class="chips">
      <strong>第 ${index + 1} 批</strong> ${outcomeTag(ok, '有失败')}
      ${results.map((one) =>
        one.ok ? statusTag('ok', `${one.vmId} 成功`) : statusTag('bad', `${one.vmId} 失败于 ${one.failedAt || '—'}`),
      )}
    </div>`;
}

/**
 * A null `appVersion` leaves the version out, and an error is shown whenever there is one,
 * whatever `ok` says.
 */
function rollbackRow({ ok, vmId, appVersion, error }: PlanRecord['rollbacks'][number]): TemplateResult {
  return html`
    <div class="chips">
      ${ok ? statusTag('ok', '已回滚') : statusTag('bad', '回滚失败')} <code>${vmId}</code>
      ${appVersion === null ? nothing : html`<span>版本 ${appVersion}</span>`}
      ${error ? html`<span class="fault">${error}</span>` : nothing}
    </div>`;
}
