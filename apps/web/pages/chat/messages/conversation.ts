const NEAR_END = 40;

export function $(id: string): HTMLElement | null {
  return document.getElementById(id);
}

/** The reader is at the end of the conversation and wants to stay there. */
let following = true;
let lastTop = 0;
let scrolling = false;

/** Shows the end of the conversation, whatever the reader was looking at. */
export function scrollToEnd(): void {
  following = true;
  if (scrolling) return;
  scrolling = true;
  queueMicrotask(() => {
    scrolling = false; // once for all messages that were added in one go, since each scroll lays the page out
    followEnd();
  });
}

/** The conversation has grown: a reader who was at its end stays there, any other keeps the place. */
export function followEnd(): void {
  const list = $('msgs');
  if (list && following) list.scrollTop = list.scrollHeight;
}

/** Notices when the reader leaves the end and when he is back. */
globalThis.document?.addEventListener(
  'scroll',
  ({ target: list }) => {
    if (!(list instanceof HTMLElement) || list.id !== 'msgs') return;
    const { scrollTop, scrollHeight, clientHeight } = list;
    const atEnd = scrollHeight - scrollTop - clientHeight < NEAR_END;
    following = atEnd || (following && scrollTop >= lastTop);
    lastTop = scrollTop;
  },
  { capture: true, passive: true },
);
