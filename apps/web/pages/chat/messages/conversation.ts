const NEAR_END = 40;

export function $(id: string): HTMLElement | null {
  return document.getElementById(id);
}

/** The reader is at the end of the conversation and wants to stay there. */
let following = true;
let lastTop = 0;
let scrolling = false;

/** Shows the end of the conversation, whatever the reader was looking at: for what he has just done himself. */
export function scrollToEnd(): void {
  following = true;
  followSoon();
}

/** The same as `followEnd`, but once for all messages that are added in one go, since each scroll lays the page out. */
export function followSoon(): void {
  if (scrolling) return;
  scrolling = true;
  queueMicrotask(() => {
    scrolling = false;
    followEnd();
  });
}

/** The conversation has grown: a reader who was at its end stays there, any other keeps the place. */
export function followEnd(): void {
  const list = $('msgs');
  if (list && following) list.scrollTop = list.scrollHeight;
}

// A panel, the queue or a longer draft takes room from the conversation, whose end stays in sight all the same.
const conversation = globalThis.document && $('msgs');
if (conversation) new ResizeObserver(followEnd).observe(conversation);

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
