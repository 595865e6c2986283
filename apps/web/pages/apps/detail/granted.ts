/*
 * Shows which data an app has been granted, drawn from the same key data as the KEY tab. The
 * status chooses the view: nothing yet, not confirmed, pending and rejected each get a message
 * with a next step, and the other statuses go to the list of scopes. The tab changes nothing
 * itself; it can only load again or lead to the KEY tab.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { recordsIn } from '#common/text';
import { facts } from '#kit';
import { scopeTextCn } from '../data-scopes.ts';
import { fmtTime } from '../formats.ts';
import { keyStatusTag, loadKey } from './key-data.ts';
import { whenRead } from './load.ts';
import type { Detail, KeyData } from './records.ts';

/** What the app may read and write, or why that can't be said. Only an approval is shown as one. */
export function grantedTab(detail: Detail, goToKeys: () => void): unknown {
  const again = () => loadKey(detail);
  const lead = html`<button type="button" @click=${goToKeys}>去 KEY Tab 申请</button>`;
  return whenRead(detail.key, '正在读取数据授权…', again, (data) => {
    switch (data.status) {
      case 'none':
        return html`<div class="empty"><p>还没有数据授权，去 KEY Tab 申请。</p>${lead}</div>`;
      case 'unknown':
        return box(
          'warn',
          '暂时无法确认数据授权状态',
          '市场或数据服务未返回确认结果；这不代表已授权，稍后重试。',
          html`<button type="button" @click=${again}>重试</button>`,
        );
      case 'pending':
        return box('warn', '申请已提交，等待审批', '审批通过后，这里会显示已授权范围与 keyId。', lead);
      case 'rejected':
        // Without a reason the text is empty, and `box` then leaves out its paragraph.
        return box('bad', '申请被驳回', data.request?.reason ? `驳回原因：${data.request.reason}` : '', lead);
      // Takes in statuses such as `revoked` and `expired` too, so `granted` has to decide for
      // itself whether scopes may be shown.
      default:
        return granted(data);
    }
  });
}

function box(tone: 'warn' | 'bad', title: string, text: string, next: TemplateResult): TemplateResult {
  return html`<div class="notice summary ${tone}"><b>${title}</b>${text ? html`<p>${text}</p>` : nothing}</div>${next}`;
}

function granted({ status, key, grant }: KeyData): TemplateResult {
  // The grant's list goes before the key's, even if it is empty; the key's is used only when the
  // grant has no list.
  const scopes = recordsIn(Array.isArray(grant?.dataScopes) ? grant.dataScopes : key?.dataScopes);
  // For other statuses the tag is still shown, but the scopes are held back even if the data has
  // some.
  const isInForce = status === 'approved' || status === 'inherited';
  // The grant's end also goes before the key's. If neither has one, the facts say that it holds
  // for good.
  const end = grant?.expiresAt || key?.expiresAt;
  return html`<section>
      <h3>已授权范围 ${keyStatusTag(status)}</h3>
      ${
        isInForce && scopes.length
          ? facts([
              ['数据范围', scopeTextCn(scopes)],
              ['到期时间', end ? fmtTime(end) : '长期有效'],
              ['keyId', html`<code>${key?.keyId || '—'}</code>`],
              ['最近调用时间', html`<span title="市场/数据接口未返回最近调用时间">—</span>`],
            ])
          : html`<p>当前状态没有可展示的已授权范围。</p>`
      }
      ${
        status === 'inherited'
          ? html`<p class="hint">当前没有独立应用 KEY，运行时回退使用工程系统 KEY；建议在 KEY Tab 申请独立授权。</p>`
          : nothing
      }
    </section>
    <p class="hint">数据授权按应用 + 数据范围签发；客户端只读，不在客户端修改授权范围。</p>`;
}
