/*
 * Builds the form with one choice for each back office, filled from the account's present rights.
 * Saving sends all the choices together and then starts the caller's reload. The form is made at
 * the call, so a caller that redraws must keep the result to keep unsaved choices.
 */
import { html, type TemplateResult } from 'lit';
import {
  type PublicUser,
  SERVICE_KEYS,
  SERVICE_VALUES,
  type ServiceKey,
  type ServiceRights,
} from '#contracts/market-people';
import { form, toast } from '#kit';
import { whyNot } from '../../calls/market.ts';
import { setUserRights } from '../../calls/people.ts';
import { SERVICE_LABEL, SERVICE_VALUE_LABEL } from '../../shared/labels.ts';

/** What the account may do in each back office. The built-in accounts may do everything, for good. */
export function serviceRights(user: PublicUser, saved: () => Promise<void>): TemplateResult {
  const rights = form({
    fields: SERVICE_KEYS.map((key: ServiceKey) => ({
      name: key,
      label: SERVICE_LABEL[key],
      kind: 'choice' as const,
      value: user.services?.[key] ?? 'none',
      options: SERVICE_VALUES[key].map((level) => ({ value: level, label: SERVICE_VALUE_LABEL[level] })),
    })),
    submit: '保存服务权限',
    busy: '保存中…',
    note: () => html`
      <p class="hint">环境管理的「只读」只能查看，「管理」才能操作；数据资产的「只读」目前也能审批。</p>
      <p class="hint">把「应用市场」设为 <b>开发者</b>：该账号会出现在「开发者管理」并可用 /market/dev/、客户端 SSO（不改旧开发者密码）；设为「无 / 使用者」：收回开发者入口（旧开发者邮箱密码仍可登录）。</p>`,
    async send(services) {
      const reply = await setUserRights(user.id, services as ServiceRights);
      if (!reply.ok) return whyNot(reply);
      toast('服务权限已保存', 'ok');
      rights.say('已保存服务权限', 'ok');
      void saved();
    },
  });
  // A disabled fieldset disables every control inside it, so built-in accounts show their rights
  // but cannot submit them.
  return html`<fieldset ?disabled=${user.builtin}>${rights.element}</fieldset>`;
}
