import { copyText } from '#kit';

const CONFIRM_MS = 1500;

/** The copy buttons of bubbles and of code blocks, wherever they are drawn. */
export function bindCopyButtons(): void {
  document.addEventListener('click', async (event) => {
    const button = (event.target as Element).closest<HTMLElement>('.msg-copy, .code-copy');
    if (!button) return;
    if (button.matches('.code-copy')) return copyCode(button);
    const bubble = button.closest<HTMLElement>('.msg');
    const text = bubble && spokenText(bubble.querySelector<HTMLElement>('.body') ?? bubble);
    if (text) await copyText(text, button);
  });
}

/** The text as it is laid out, without what stands above its code blocks. */
function spokenText(body: HTMLElement): string {
  const heads = body.querySelectorAll<HTMLElement>('.code-head');
  for (const head of heads) head.hidden = true; // for this moment only, in which nothing is painted
  const text = body.innerText.trim();
  for (const head of heads) head.hidden = false;
  return text;
}

async function copyCode(button: HTMLElement): Promise<void> {
  const code = button.closest('figure')?.querySelector('code');
  if (!code || button.dataset.label || !(await copyText(code.innerText))) return;
  button.dataset.label = button.textContent;
  button.textContent = '已复制';
  setTimeout(() => {
    button.textContent = button.dataset.label ?? '';
    delete button.dataset.label;
  }, CONFIRM_MS);
}
