/*
 * Builds two tabs of an app's page: one for grants and keys, which takes no data and sends people
 * to other consoles, and one that lays out the audit events that came with the app.
 */
import { html, type TemplateResult } from 'lit';
import type { CenterApp } from '#contracts/market-center-views';
import { dayAndTime } from '#kit';
import { card } from '../../shared/blocks.ts';
import { away, empty, rowsTable } from '../parts.ts';

export const grantsTab = () =>
  card({
    title: '授权与 KEY',
    content: html`
      ${empty('阶段 4 接入', '应用 KEY、数据授权、使用者授权名单需要数据资产服务聚合（本单不编造 0）。')}
      <p class="hint">现在请用 ${away('KEY 管理', '/market/keys/', '')} 与 ${away('市场控制台 · 使用者与授权', '/market/console/', '')}。</p>`,
  });

export function auditTab({ audit }: CenterApp): TemplateResult {
  // Cells follow the order of the headings below. The events stay in the order in which they came;
  // nothing here sorts or filters them.
  const rows = audit.map(({ at, actor, action, target }) => [dayAndTime(at), actor, action, target]);
  return card({
    title: '该应用审计',
    tools: html`<a href="#/audit">审计与合规</a>`,
    content: rows.length
      ? rowsTable('该应用审计', ['时间', '操作者', '动作', '对象'], rows)
      : empty('没有审计记录', '（只显示 target=app:<appId> 的事件）'),
  });
}
