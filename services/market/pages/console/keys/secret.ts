/*
 * Opens a dialog with a key in plain text and a button that copies it. If copying fails, a toast
 * asks to select the text by hand.
 */
import { html } from 'lit';
import { copyText, dialog, toast } from '#kit';

/** Shows a key itself. It lives in this dialog alone. */
export function showSecretModal(keyId: string, plaintext: string, title: string, note: string): void {
  const copy = async () => {
    if (await copyText(plaintext)) toast('已复制到剪贴板', 'ok');
    else toast('复制失败，请手动选中复制', 'bad');
  };
  dialog({
    title,
    subtitle: keyId,
    content: () => html`
      <p>${note}</p>
      <p class="hint">明文 KEY（仅本次显示）</p>
      <p class="row"><code class="grow secret">${plaintext}</code><button type="button" @click=${copy}>复制</button></p>`,
  });
}
