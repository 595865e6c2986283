import { html, type TemplateResult } from 'lit';
import { copyText } from '#kit';

const SAID_MS = 1500;

/** Copies a text, and says for a moment in place of its label what came of it: `none` when there is no text yet. */
export function copyButton(text: () => string, { none = '', look = '' } = {}): TemplateResult {
  const copy = async ({ currentTarget }: Event) => {
    const button = currentTarget as HTMLButtonElement;
    const given = text();
    button.textContent = !given ? none : (await copyText(given)) ? '已复制' : '复制失败';
    setTimeout(() => {
      button.textContent = '复制';
    }, SAID_MS);
  };
  return html`<button type="button" class=${look} @click=${copy}>复制</button>`;
}
