/*
 * Draws the button that opens the request form; when the user may not ask, it is disabled and its
 * title tells why.
 */
import { html, type TemplateResult } from 'lit';
import { ifDefined } from 'lit/directives/if-defined.js';
import { mayAsk } from '../account.ts';
import { state } from '../state.ts';
import { openCreate } from './drawer.ts';

/** Begins a request for an environment. */
export function askButton(): TemplateResult {
  const why = mayAsk() ? undefined : whyNot();
  return html`<button type="button" class="primary" ?disabled=${why !== undefined} title=${ifDefined(why)}
    @click=${() => openCreate()}>+ 申请环境</button>`;
}

function whyNot(): string {
  // Goes first: a 401 also sets `listReady`, so a signed-out user would otherwise read that the
  // account is read-only.
  if (state.notice.login) return '请先登录';
  return state.listReady ? '当前账号只读，不能申请算力' : '我的算力暂不可用';
}
