const SAID_MS = 10_000;
const NOTICED_MS = 100;

/** Reads a text to those who listen instead of looking, once. */
export function sayAloud(text: string): void {
  // Everything outside a modal dialog is hidden from them.
  const around = [...document.querySelectorAll('dialog:modal')].at(-1) ?? document.body;
  const place = around.querySelector<HTMLElement>(':scope > .unseen[role="status"]') ?? newPlace(around);
  place.textContent = '';
  // Only what changes in a place that is known is read.
  setTimeout(() => {
    place.textContent = text;
    setTimeout(() => place.textContent === text && place.replaceChildren(), SAID_MS);
  }, NOTICED_MS);
}

function newPlace(around: Element): HTMLElement {
  const place = document.createElement('p');
  place.className = 'unseen';
  place.role = 'status';
  around.append(place);
  return place;
}
