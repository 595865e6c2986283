/*
 * Lets each button with `data-copy` copy that text when clicked, then shows the outcome for 1.5
 * seconds before its first label returns.
 */
import { copyText } from '#kit/copy';

const CONFIRM_MS = 1500;

for (const button of document.querySelectorAll<HTMLButtonElement>('[data-copy]')) {
  const label = button.textContent;
  let timer = 0;
  button.addEventListener('click', async () => {
    const text = button.dataset.copy;
    if (!text) return;
    button.textContent = (await copyText(text)) ? '已复制' : '没能复制';
    clearTimeout(timer);
    timer = window.setTimeout(() => {
      button.textContent = label;
    }, CONFIRM_MS);
  });
}
