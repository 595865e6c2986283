/*
 * Draws the summary of one app from what the drawer already holds, and asks for nothing itself.
 * Version, size and time each fall back on their own, from the newest listed version to the
 * adoption or the app's local record, so the facts can be shown before the version list has come.
 */
import { html, type TemplateResult } from 'lit';
import { facts, statusTag } from '#kit';
import { fmtTime, plainVersion } from '../formats.ts';
import { fmtBytes } from './bytes.ts';
import type { Detail, EnvironmentRow, Load, Named } from './records.ts';

export function overviewTab(detail: Detail, state: Named[string]): TemplateResult {
  const { app, appId, versions, status, environments } = detail;
  const { manifest, adopted, sizeKB, updatedAt } = app;
  // The rows are sorted newest first, so the first one is the newest; the versions in the app's
  // status stand in until there are rows.
  const latest: Partial<{ version: string; size: number; uploadedAt: string | null; updatedAt: string }> =
    versions.data?.rows[0] ?? status?.market?.versions[0] ?? {};
  return html`<section>
      <h3>应用概览</h3>
      ${facts([
        ['appId', html`<code>${appId}</code>`],
        ['当前版本', plainVersion(latest.version || adopted?.version || manifest?.version)],
        ['大小', fmtBytes(latest.size ?? sizeKB * 1024)],
        ['更新时间', fmtTime(latest.uploadedAt || latest.updatedAt || adopted?.at || updatedAt)],
        ['状态', statusTag(state.tone, state.text)],
        ['绑定环境', boundEnvText(environments)],
      ])}
    </section>
    <section>
      <h3>说明</h3>
      <p class="reason">${String(manifest?.description || '这个应用还没有填写说明。')}</p>
      <p class="hint">版本、审核结论、KEY 与数据授权分别在上方 Tab 查看；客户端只读。</p>
    </section>`;
}

function boundEnvText({ loading, error, data }: Load<EnvironmentRow[]>): string {
  // A repeated read keeps the old data, so the names stay visible meanwhile.
  if (loading && !data) return '加载中…';
  if (error) return '未取到（打开「环境」Tab 重试）';
  return data?.length ? `${data.length} 个：${data.map(({ name, id }) => name || id).join('、')}` : '—';
}
