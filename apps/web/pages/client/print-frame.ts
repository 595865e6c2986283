/** Ctrl+P prints the page in the frame. Of the page around it, the browser prints one sheet with what is in sight. */
export function printFrame(frame: HTMLIFrameElement): void {
  const hear = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, shiftKey, altKey } = event;
    if (key.toLowerCase() !== 'p' || !(ctrlKey || metaKey) || shiftKey || altKey) return;
    if (!frame.contentDocument) return; // a page of another origin
    event.preventDefault();
    frame.contentWindow!.print();
  };
  document.addEventListener('keydown', hear);
  frame.addEventListener('load', () => frame.contentDocument?.addEventListener('keydown', hear));
}
