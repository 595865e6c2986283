/*
 * One click listener on the document serves both kinds of button, so those drawn later need no
 * binding of their own. A code block confirms in its button here, while a bubble's button is
 * handed on to `copy`.
 */
import { bubbleOf, copy, messageTextOf } from '../messages/index.ts';

const CONFIRM_MS = 1500;

/** The copy buttons of bubbles and of code blocks, wherever they are drawn. */
export function bindCopyButtons(): void {
  document.addEventListener('click', async (event) => {
    const button = (event.target as Element).closest<HTMLElement>('.msg-copy, .code-copy');
    if (!button) return;
    if (button.matches('.code-copy')) return copyCode(button);
    const bubble = bubbleOf(button);
    const text = bubble && messageTextOf(bubble);
    if (text) await copy(text, button);
  });
}

async function copyCode(button: HTMLElement): Promise<void> {
  const code = button.closest('figure')?.querySelector('code');
  // `data-label` keeps the button's words during the confirmation and turns away clicks until it
  // ends; otherwise 已复制 would be saved as the label.
  if (!code || button.dataset.label || !(await copy(code.innerText))) return;
  button.dataset.label = button.textContent;
  button.textContent = '已复制';
  setTimeout(() => {
    button.textContent = button.dataset.label ?? '';
    delete button.dataset.label;
  }, CONFIRM_MS);
}
