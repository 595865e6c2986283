import { html, type TemplateResult } from 'lit';
import { ifDefined } from 'lit/directives/if-defined.js';
import { mayAsk } from '../account.ts';
import { state } from '../state.ts';
import { openCreate } from './drawer.ts';

/** Begins a request for an environment. */
export function askButton(): TemplateResult {
  const readOnly = state.notice.login ? '请先登录' : '当前账号只读，不能申请算力';
  const why = mayAsk() ? undefined : readOnly;
  return html`<button type="button" class="primary" ?disabled=${why !== undefined} title=${ifDefined(why)}
    @click=${() => openCreate()}>+ 申请环境</button>`;
}
