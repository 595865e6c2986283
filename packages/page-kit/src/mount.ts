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
    const around = element.contains(focused) ? placesAround(focused) : [];
    render(draw(), element);
    // A row that changes its place loses the focus on the way; a button that has done its work may be gone.
    if (focused !== document.activeElement) {
      around.find((place) => place.isConnected)?.focus({ preventScroll: true });
    }
  };
  paint();
  return () => {
    if (!frame) frame = requestAnimationFrame(paint);
  };
}

/** Where the focus may go: the element itself, then what is around it, as its row and its view. */
function placesAround(focused: Element | null): HTMLElement[] {
  const places: HTMLElement[] = [];
  for (let place = focused?.closest<HTMLElement>(FOCUSABLE); place; ) {
    places.push(place);
    place = place.parentElement?.closest<HTMLElement>(FOCUSABLE);
  }
  return places;
}

const FOCUSABLE = 'a, button, input, select, textarea, summary, [tabindex]';
