/*
 * Draws a release as a fixed row of slots, one for each name in FIXED_STEPS, whatever has arrived
 * so far. Steps are matched to slots by position, and a step's own name then replaces the slot's
 * label.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { ReleaseStep } from '#contracts/environment-releases';
import { statusTag, type Tone } from '#kit';
import { msText } from '../words.ts';
import { FIXED_STEPS } from './log.ts';

/** `idle` before the first release, `running` while one is out, then the steps that it took. */
export type Progress = 'idle' | 'running' | readonly ReleaseStep[];

export function stepper(progress: Progress): TemplateResult {
  return html`
    <ol class="stepper" aria-busy=${progress === 'running'}>
      ${FIXED_STEPS.map((label, index) => slot(label, index, progress))}
    </ol>`;
}

function slot(label: string, index: number, progress: Progress): TemplateResult {
  // The two words are strings and can be indexed too: without this test 'running'[0] would pass
  // for a step.
  const step = typeof progress === 'string' ? undefined : progress[index];
  const [tone, state] = stateOf(index, progress, step);
  return html`
    <li class=${tone}>
      <span class="number">${index + 1}</span>
      <strong>${step?.name || label}</strong>
      ${statusTag(tone, state)}
      ${step?.ms === undefined ? nothing : html`<span class="hint">${msText(step.ms)}</span>`}
      ${step?.error ? html`<p class="fault">${step.error}</p>` : nothing}
    </li>`;
}

function stateOf(index: number, progress: Progress, step: ReleaseStep | undefined): [Tone, string] {
  if (progress === 'idle') return ['plain', '待执行'];
  if (progress === 'running') return index === 0 ? ['info', '请求中…'] : ['plain', '等待'];
  // After three steps the fourth and fifth slots say skipped; after an answer without steps all of
  // them do.
  if (!step) return ['plain', '跳过'];
  return step.ok ? ['ok', '成功'] : ['bad', '失败'];
}
