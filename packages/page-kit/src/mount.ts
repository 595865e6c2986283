import { render } from 'lit';

/**
 * Draws a page, or a part of one, into an element: now, and again in the next frame after `redraw` was called, however
 * often that was. A page out of sight draws when it is seen again.
 *
 *     const redraw = mount($('apps'), () => repeat(apps, ({ id }) => id, card));
 *     apps = (await loadApps()).data ?? apps;
 *     redraw();
 */
export function mount(element: HTMLElement, draw: () => unknown): () => void {
  let frame = 0;
  const paint = () => {
    frame = 0;
    const focused = document.activeElement;
    render(draw(), element);
    // A row that changes its place loses the focus on the way.
    if (focused !== document.activeElement && focused instanceof HTMLElement && element.contains(focused)) {
      focused.focus({ preventScroll: true });
    }
  };
  paint();
  return () => {
    if (!frame) frame = requestAnimationFrame(paint);
  };
}
