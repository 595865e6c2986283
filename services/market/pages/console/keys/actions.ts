/*
 * Builds the buttons for one key from its record. Details are there for every key, showing it only
 * if the market keeps it, and revoking only while its derived state is active.
 */
import { html, type TemplateResult } from 'lit';
import type { AppKeyRecord } from '#contracts/app-keys';
import { whileBusy } from '#kit';
import { keyStateOf } from '../../shared/data-access.ts';
import { openKeyDetailModal, openRevokeKeyModal, revealAppKey } from './operations.ts';

/** What can be done with a key, wherever it is listed. */
export function keyActions(key: AppKeyRecord, load: () => Promise<void>): TemplateResult {
  const { keyId, vaulted } = key;
  // The list is read again only after the dialog reports a revocation, so backing out costs no
  // request.
  const revoke = whileBusy(async () => {
    if (await openRevokeKeyModal(key)) await load();
  });
  const isActive = keyStateOf(key) === 'active';
  return html`
    <button type="button" class="small" @click=${() => openKeyDetailModal(key)}>详情</button>
    ${
      vaulted
        ? html`<button type="button" class="small" @click=${whileBusy(() => revealAppKey(keyId))}>查看</button>`
        : html`<span class="hint">仅数据服务</span>`
    }
    ${
      isActive
        ? html`<button type="button" class="small danger" @click=${revoke}>吊销</button>`
        : html`<span class="hint">已失效</span>`
    }`;
}
