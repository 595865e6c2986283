/*
 * Fetches the service's figures as Prometheus text and draws them as a table, with the raw text
 * below it on demand. Calling `metrics` registers a loader under that name and returns a function
 * that draws; both work on the same variables of the closure. Other code loads the figures by
 * name, as the canary view does on entering.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { pageState, titled } from '#kit';
import { fetchText } from '../api.ts';
import { provide, reload } from '../loads.ts';
import { refreshButton } from '../refresh-button.ts';
import { type MetricGroup, parsePrometheus } from './prometheus.ts';

/** The service's own figures. */
export function metrics(redraw: () => void): () => TemplateResult {
  let text = '';
  // `null` means that nothing has been loaded yet, an empty array that the text held no samples;
  // `content` shows a different state for each.
  let groups: MetricGroup[] | null = null;
  let fault = '';
  let raw = false;

  provide('metrics', async () => {
    const reply = await fetchText('/env/metrics');
    // A failed load changes only `fault`. The former text and groups stay, and the next good load
    // clears the fault and replaces them.
    fault = reply.ok ? '' : reply.error || '指标加载失败';
    if (reply.ok) {
      text = reply.text;
      groups = parsePrometheus(text);
    }
    redraw();
  });
  const toggle = () => {
    raw = !raw;
    redraw();
  };

  return () =>
    titled({
      title: '指标',
      hint: fault ? '加载失败' : groups ? sumOf(groups) : '加载中…',
      tools: html`
        <button type="button" aria-pressed=${raw} @click=${toggle}>${raw ? '隐藏原始文本' : '显示原始文本'}</button>
        ${refreshButton('metrics', '刷新指标')}`,
      content: html`
        <div class="data-table"><div class="frame">${content(groups, fault)}</div></div>
        ${raw ? rawBox(text) : nothing}`,
    });
}

function sumOf(groups: MetricGroup[]): string {
  if (groups.length === 0) return '没有可解析的指标样本';
  // Two metrics with 3 samples and 1 sample read as 2 metrics and 4 samples.
  return `${groups.length} 个指标 · ${groups.reduce((sum, { samples }) => sum + samples.length, 0)} 个样本`;
}

function content(groups: MetricGroup[] | null, fault: string): TemplateResult {
  // The fault is tested first, since groups of an earlier load may still be there.
  if (fault) return pageState({ state: 'failed', text: fault, act: () => void reload('metrics') });
  if (!groups) return pageState({ state: 'loading' });
  if (groups.length === 0) return pageState({ state: 'empty', text: '没有可解析的 Prometheus 指标样本。' });
  return html`
    <table class="metrics" aria-label="指标">
      <thead><tr><th>指标</th><th>标签</th><th class="number">值</th></tr></thead>
      ${groups.map((group) => html`<tbody>${group.samples.map((_, index) => sampleRow(group, index))}</tbody>`)}
    </table>`;
}

/**
 * Only the first row of a group carries the name cell, which spans the others: with 3 samples it
 * has a rowspan of 3, and the rows at index 1 and 2 must leave it out or their columns would
 * shift.
 */
function sampleRow({ name, type, help, samples }: MetricGroup, index: number): TemplateResult {
  const { labels, value } = samples[index]!;
  const about = html`
    <th scope="rowgroup" rowspan=${samples.length}>
      <code>${name}</code> ${type ? html`<span class="tag">${type}</span>` : nothing}
      ${help ? html`<div class="hint">${help}</div>` : nothing}
    </th>`;
  return html`
    <tr>
      ${index === 0 ? about : nothing}
      <td>${labels.length ? labels.map(([key, text]) => html`<span class="tag">${key}="${text}"</span> `) : '—'}</td>
      <td class="number">${value}</td>
    </tr>`;
}

function rawBox(text: string): TemplateResult {
  return html`
    <div class="log">
      <header><strong>metrics.txt</strong><span class="hint">Prometheus 原始文本</span></header>
      <pre tabindex="0" aria-label="metrics.txt">${text}</pre>
    </div>`;
}
