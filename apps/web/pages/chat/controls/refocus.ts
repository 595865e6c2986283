/**
 * Gives the composer the focus that a vanished button or field has left behind. It takes none that is in use, here or
 * in the page around this one, and leaves a text alone that the reader has selected.
 */
export function refocus(): void {
  const active = document.activeElement;
  const lost = !active || active === document.body || !active.checkVisibility() || active.matches(':disabled');
  if (lost && document.hasFocus() && getSelection()?.isCollapsed !== false) document.getElementById('input')?.focus();
}
