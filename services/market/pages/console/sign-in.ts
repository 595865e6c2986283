/*
 * Draws the two halves of the console's log-in page: what the console is for, and the ways in
 * without an ordinary console account. The token form hands its text to the caller's `useToken`
 * and passes on whatever refusal comes back.
 */
import { html, type TemplateResult } from 'lit';
import { form, LOGO } from '#kit';

const POINTS = [
  ['应用管理', '应用详情、版本、送审、审核、下架'],
  ['审核中心', '待审队列与逐关证据，显式点按钮才发布'],
  ['运营与审计', '分类标签、推荐位、公告、操作留痕'],
];

/** What the console is for, beside the log-in. */
export function introduction(): TemplateResult {
  return html`
    <p class="row">${LOGO} <strong>Tarnello</strong></p>
    <h2>市场控制台</h2>
    <p>Tarnello 应用市场 · 统一运营后台</p>
    <dl>${POINTS.map(([title, text]) => html`<div><dt>${title}</dt><dd>${text}</dd></div>`)}</dl>
    <p class="foot">运维 / 管理员账号可登录；与用户门面 /market/、开发者后台 /market/dev/ 共用一套账号</p>
  `;
}

let tokenForm: HTMLElement | undefined;

/** For reviewers, who have no account of the console, and for programs. */
export function otherWaysIn(useToken: (token: string) => Promise<string | undefined>): TemplateResult {
  // Made on the first call and kept for the module's life, so a redraw reuses the same element.
  // The `useToken` of that first call stays bound; one passed later is ignored.
  tokenForm ??= form({
    fields: [
      {
        name: 'token',
        label: '管理令牌',
        kind: 'password',
        placeholder: 'MARKET_TOKEN',
        required: '请先填管理令牌',
        hint: '令牌只存在本标签页内存：不写 localStorage、不放进 URL。',
      },
    ],
    submit: '使用令牌',
    async send({ token }, _button, self) {
      const refusal = await useToken(token.trim());
      // Emptied after the answer, accepted or refused, so the token does not linger in the field.
      self.set({ token: '' });
      return refusal;
    },
  }).element;
  return html`
    <p class="hint">审核员用自己的账号，<a href="?reviewer=1#/reviews">从这里进入审核中心</a>。</p>
    <details>
      <summary>高级：用管理令牌（脚本/免登录环境）</summary>
      ${tokenForm}
    </details>
  `;
}
