import { html, nothing } from 'lit';
import type { KeyList } from '#contracts/app-keys';

/** Whoever looks for a leaked key must not believe that it is gone. */
export function incompleteNote({ incomplete }: Pick<KeyList, 'incomplete'>) {
  return incomplete
    ? html`<p class="notice warn">暂时读不到数据服务的清单：这里只有市场保管的 KEY，其他 KEY 没有列出，但可能仍然有效。</p>`
    : nothing;
}
