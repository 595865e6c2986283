import { $ } from '../../client/index.ts';

// The list is one stop of the Tab key, however long it is; the arrow keys lead through it.

export function bindListKeys(): void {
  const target = $('sessionList');
  target.addEventListener('focusin', settleTabStop);
  target.addEventListener('keydown', (event) => {
    const all = items();
    const place = all.indexOf(event.target as HTMLElement);
    const next = { ArrowDown: place + 1, ArrowUp: place - 1, Home: 0, End: all.length - 1 }[event.key];
    if (place < 0 || next === undefined) return;
    event.preventDefault();
    all[next]?.focus();
  });
}

/** Called while the list is drawn anew. When that removes what has the focus, its place in the list gets the focus. */
export function keepFocus(): void {
  const focused = document.activeElement as HTMLElement;
  const place = items().indexOf(focused);
  // By then the new rows stand, but nobody has seen them.
  queueMicrotask(() => {
    if (place >= 0 && document.activeElement !== focused) {
      const now = items();
      const same = now.find((item) => item.dataset.session && item.dataset.session === focused.dataset.session);
      (same ?? now[Math.min(place, now.length - 1)])?.focus({ preventScroll: true });
    }
    settleTabStop();
  });
}

function settleTabStop(): void {
  const all = items();
  const before = all.filter((item) => item.tabIndex === 0);
  const stop =
    all.find((item) => item === document.activeElement) ??
    before[0] ??
    all.find((item) => item.matches('.active')) ??
    all[0];
  for (const item of before) item.tabIndex = -1;
  if (stop) stop.tabIndex = 0;
}

function items(): HTMLElement[] {
  return [...$('sessionList').querySelectorAll<HTMLElement>('.session, .folder-head')];
}
