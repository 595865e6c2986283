const CONFIRM_MS = 1500;
const pending = new WeakMap<HTMLElement, { label: string; timer: number }>();

/** Copies a text and confirms it on the button's tip (`data-tip`) for a moment. False when nothing could be copied. */
export async function copyText(text: string, button?: HTMLElement | null): Promise<boolean> {
  const copied = await writeClipboard(text);
  if (copied && button) flashTip(button, '已复制');
  return copied;
}

/** Shows a text on a button's tip for a moment, then the button's own again. */
function flashTip(button: HTMLElement, text: string): void {
  const before = pending.get(button);
  clearTimeout(before?.timer);
  const label = before?.label ?? button.dataset.tip ?? '复制';
  button.dataset.tip = text;
  button.classList.add('tip-now');
  const timer = window.setTimeout(() => {
    pending.delete(button);
    button.dataset.tip = label;
    button.classList.remove('tip-now');
  }, CONFIRM_MS);
  pending.set(button, { label, timer });
}

async function writeClipboard(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return copyBySelection(text); // refused or absent, as in a frame without the permission
  }
}

function copyBySelection(text: string): boolean {
  const focused = document.activeElement;
  const field = document.createElement('textarea');
  field.value = text;
  field.style.cssText = 'position:fixed;top:0;opacity:0';
  // Inside an open dialog everything outside it is inert and cannot be selected.
  (document.querySelector('dialog[open]') ?? document.body).append(field);
  field.select();
  try {
    return document.execCommand('copy');
  } finally {
    field.remove();
    if (focused instanceof HTMLElement) focused.focus();
  }
}
