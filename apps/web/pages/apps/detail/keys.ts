/*
 * Draws the KEY tab: the facts about the present key, any warnings, and the latest request with
 * the form for a new one. It draws from the shared `detail.key` and holds no state of its own.
 * Opening the form is left to the `apply` callback, and the form's element is passed in ready
 * made, so drawing the tab again doesn't lose what was typed.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { AppKeyRequest } from '#contracts/app-keys';
import { facts } from '#kit';
import { scopeTextCn } from '../data-scopes.ts';
import { fmtTime } from '../formats.ts';
import { keyStatusTag, loadKey } from './key-data.ts';
import { whenRead } from './load.ts';
import type { Detail, KeyData } from './records.ts';

/** `application` is the form, which stays the same element until it has been sent. */
export function keysTab(detail: Detail, application: HTMLElement | undefined, apply: () => void): unknown {
  return whenRead(
    detail.key,
    '正在读取 KEY 状态…',
    () => loadKey(detail),
    (data) => {
      const { key, request, warnings } = data;
      // The notice of a sent request is shown only while the data has no request; after that the
      // request's own summary takes its place. The button to apply is hidden while the form is
      // open.
      return html`
      ${detail.notice && !request ? html`<p class="notice ok" role="status">${detail.notice}</p>` : nothing}
      <section>
        <h3>应用 KEY（只读） <span class="hint">客户端只读，密钥管理由市场统一处理</span></h3>
        ${key ? keyFacts(data, key) : html`<p>还没有应用 KEY。提交申请后，管理员审批通过会在这里显示 keyId。</p>`}
        ${warnings.map(({ message, code }) => html`<p class="notice warn">${message || code || '状态未确认'}</p>`)}
      </section>
      <section>
        <header class="row">
          <h3 class="grow">授权申请</h3>
          ${detail.applying ? nothing : html`<button type="button" class="small" @click=${apply}>申请数据授权</button>`}
        </header>
        ${request ? requestSummary(request) : nothing}
        ${
          detail.applying
            ? html`<h4>申请数据授权 <span class="hint">提交后由市场管理员审批，通过后 keyId 会显示在这里</span></h4>${application}`
            : nothing
        }
      </section>`;
    },
  );
}

function keyFacts({ status, fingerprint }: KeyData, key: NonNullable<KeyData['key']>): TemplateResult {
  const { keyId, source, expiresAt, dataScopes } = key;
  // Either sign is enough: the key's source or the status as a whole can tell that the key is the
  // shared one.
  const isShared = source === 'system' || status === 'inherited';
  const tip = '由 keyId 计算的展示指纹；市场接口未下发真实 KEY 指纹';
  // An absent end reads as one that never comes, and an absent id as a dash.
  return facts([
    ['keyId', html`<code>${keyId || '—'}</code>`],
    ['类型', isShared ? '工程系统 KEY（继承）' : '应用 KEY'],
    ['状态', keyStatusTag(status)],
    ['到期时间', expiresAt ? fmtTime(expiresAt) : '长期有效'],
    ['指纹（前 8 位）', html`<code title=${tip}>${fingerprint || '…'}</code>`],
    ['数据范围', scopeTextCn(dataScopes)],
  ]);
}

const REQUESTS: Record<AppKeyRequest['status'], { tone: string; title: string }> = {
  approved: { tone: 'ok', title: '申请已通过' },
  rejected: { tone: 'bad', title: '申请被驳回' },
  pending: { tone: 'warn', title: '申请已提交，等待审批' },
  withdrawn: { tone: '', title: '申请已撤回' },
};

/** How the latest request has gone. */
function requestSummary(request: AppKeyRequest): TemplateResult {
  const { status, keyId, createdAt, days, dataScopes, purpose, reason } = request;
  // A status that isn't in the table becomes the title itself, without a tone.
  const { tone, title } = REQUESTS[status] ?? { tone: '', title: status };
  // The key id is told only for an approved request and the reason only for a rejected one, even
  // if the data has them in other states. Days of 0 or none are left out.
  return html`<div class="notice summary ${tone}">
    <b>${title}${status === 'approved' && keyId ? ` · keyId ${keyId}` : ''}</b>
    <p>提交时间：${fmtTime(createdAt)}${days ? ` · 期限 ${days} 天` : ''}</p>
    <p>范围：${scopeTextCn(dataScopes)}</p>
    ${purpose ? html`<p>用途：${purpose}</p>` : nothing}
    ${status === 'rejected' && reason ? html`<p>驳回原因：${reason}</p>` : nothing}
  </div>`;
}
