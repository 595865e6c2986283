import { html, nothing, type TemplateResult } from 'lit';
import type { AccountContact } from '#contracts/market-people';

const NOBODY = '请联系项目管理员获取密码。';

/** Whom to ask for a new password. `null`: nobody is named; `undefined`: that couldn't be found out. */
export function contactView(contact: AccountContact | null | undefined): TemplateResult {
  if (contact === undefined) return html`<p>${NOBODY}</p><p class="hint">联系人信息暂时读取失败，请稍后重试。</p>`;
  const { name, phone, email, note } = contact ?? {};
  if (!name && !phone && !email) return html`<p>${NOBODY}</p>`;
  return html`
    <strong>${name || '项目管理员'}</strong>
    ${phone ? html`<span>电话 <a href="tel:${phone.replace(/[^\d+]/g, '')}">${phone}</a></span>` : nothing}
    ${email ? html`<span>邮箱 <a href="mailto:${email}">${email}</a></span>` : nothing}
    ${note ? html`<span class="hint">${note}</span>` : nothing}
  `;
}
