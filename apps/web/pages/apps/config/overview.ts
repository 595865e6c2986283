/*
 * Puts together the main view of the app's configuration, from the callouts through the identity,
 * permission and usage sections to the history of requests. The manifest's declaration is turned
 * into rows once, and those rows go with the status to each section that compares them. The usage
 * section prepares the configuration text for copying, and the history appears only if there are
 * requests. It only builds templates; changes come from the handlers inside the sections, which
 * work on the shared config.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { cutPoints } from '#common/text';
import type { AppKeyRequest, DataKeyStatus } from '#contracts/app-keys';
import { statusTag } from '#kit';
import { requestTag } from '../../cards/data-requests.ts';
import { leadTo } from '../../client/index.ts';
import { fmtTime } from '../formats.ts';
import { callouts } from './callouts.ts';
import { copyButton, identitySection } from './identity.ts';
import { localKeyId } from './key-state.ts';
import { permissionSection } from './permission-list.ts';
import { declaredRows } from './permissions.ts';
import type { Config } from './records.ts';

/** How the app is set up for data: its ids, what it may use, how it does so, and what was asked for. */
export function configView(config: Config, status: DataKeyStatus): TemplateResult {
  // The callouts, the key's coverage and the permission list all get this same array, so their
  // counts of declared rows can't drift apart.
  const declared = declaredRows(config.app.manifest?.requestedScopes);
  return html`
    ${callouts(status, declared)} ${identitySection(config, status, declared)}
    ${permissionSection(config, status, declared)} ${usageSection(config, status)}
    ${status.requests.length ? requestsSection(status.requests) : nothing}
    <p class="hint">
      <b>这里是「应用数据使用申请」</b>：决定这个应用能读 / 写哪些数据；批准后给这个应用发数据 KEY。
      某个客户端用户能看到哪些数据，属于「用户数据权限」，请到
      <a href="catalog.html" title="打开数据目录" @click=${leadTo('catalog')}>数据目录 → 数据申请</a>，两边审批人和凭证不同，不要混用。
    </p>`;
}

function usageSection(config: Config, status: DataKeyStatus): TemplateResult {
  const own = localKeyId(status, config.app);
  // A key id from the status wins over the one in the manifest. The final null matters:
  // JSON.stringify would leave an undefined dataKeyId out, whereas null keeps the field visible
  // and matches the hint below.
  const dataKeyId = status.key?.keyId || own || null;
  // The same string is displayed and handed to the copy button, so the user copies exactly what is
  // on screen.
  const text = JSON.stringify({ appId: config.app.appId, dataKeyId }, null, 2);
  // Shown when neither the status nor the manifest has a key id. If only the manifest has one, the
  // other sentence takes its place, and with an id in the status neither appears.
  const missing = 'dataKeyId 为 null：还没有取得 KEY，先在上方申请；批准后会自动写入 app.json。';
  const unconfirmed = 'dataKeyId 来自本机 app.json（只读）；应用中心还没确认授权状态，确认后会自动刷新。';
  return html`<section>
    <header class="row"><h3 class="grow">怎么用</h3>${copyButton(config, '复制配置', text)}</header>
    <pre>${text}</pre>
    ${status.key?.keyId ? nothing : html`<p class="hint">${own ? unconfirmed : missing}</p>`}
    <ul>
      <li>打包时清单只带 <code>dataKeyId</code>，明文 KEY 不进包、不进代码、不进对话。</li>
      <li>运行期用 keyId 换一张 15 分钟 token；换环境要重新申请（KEY 绑定 appId + 环境 + 范围 + 有效期）。</li>
      <li>取数被拒时，先核对「KEY 覆盖范围」是否覆盖「声明范围」，再去数据服务看审计。</li>
    </ul>
  </section>`;
}

function requestsSection(requests: AppKeyRequest[]): TemplateResult {
  return html`<section>
    <h3>申请记录 <span class="hint">${requests.length} 条</span></h3>
    <ul class="requests">${requests.map(requestLine)}</ul>
  </section>`;
}

function requestLine(request: AppKeyRequest): TemplateResult {
  // Several of these fields may be absent. Missing scopes count as 0 items, and a missing or zero
  // period is shown as 365 days, the same period that requestOf in wish.ts asks for.
  const { id, status, createdAt, dataScopes, days, purpose, reason, keyId } = request;
  return html`<li>
    <p><code>${id}</code> ${status === 'approved' ? statusTag('ok', '已批准') : requestTag(status)} <span class="hint">${fmtTime(createdAt)}</span></p>
    <p>${dataScopes?.length ?? 0} 项 · ${days || 365} 天 · ${cutPoints(purpose ?? '', 60, '…')}</p>
    ${reason ? html`<p>驳回原因：${reason}</p>` : nothing} ${keyId ? html`<p>keyId：<code>${keyId}</code></p>` : nothing}
  </li>`;
}
