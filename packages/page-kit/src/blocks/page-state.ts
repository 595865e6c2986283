import { html, nothing, type TemplateResult } from 'lit';

export interface PageState {
  /** What stands in place of the content. */
  state: 'loading' | 'empty' | 'failed' | 'forbidden';
  text?: unknown;
  /** What the user can do now, in a sentence. */
  more?: unknown;
  /** The next step: `重试` unless it is named. */
  act?: () => void;
  action?: string;
}

const TEXTS = { loading: '加载中…', empty: '还没有内容', failed: '加载失败', forbidden: '没有权限查看' };

/**
 * A list, a card or a whole page that has nothing to show: because it waits, is empty, has failed or may not.
 *
 *     pageState({ state: 'failed', text: failureText(reply), act: load })
 */
export function pageState({ state, text = TEXTS[state], more, act, action = '重试' }: PageState): TemplateResult {
  return html`
    <div class="page-state" data-state=${state} role=${state === 'failed' ? 'alert' : 'status'}>
      <p>${text}</p>
      ${more ? html`<p class="hint">${more}</p>` : nothing}
      ${act ? html`<button type="button" @click=${act}>${action}</button>` : nothing}
    </div>
  `;
}
