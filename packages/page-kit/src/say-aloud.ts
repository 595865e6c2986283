const SAID_MS = 10_000;
/** Screen readers say what changes in a place, but only once they know it, and they take their time. */
const KNOWN_MS = 1000;

const toSay: string[] = [];

/** Reads a text to those who listen instead of looking, once. What comes meanwhile is read after it. */
export async function sayAloud(text: string): Promise<void> {
  if (toSay.push(text) > 1) return;
  while (toSay.length) {
    const place = placeNow();
    place.textContent = '';
    await wait(KNOWN_MS);
    if (place !== placeNow()) continue; // a dialog has opened or closed
    const said = toSay[0] ?? '';
    place.textContent = said;
    setTimeout(() => place.textContent === said && place.replaceChildren(), SAID_MS);
    await wait(KNOWN_MS);
    toSay.shift();
  }
}

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** Everything outside a modal dialog is hidden from them. */
function placeNow(): HTMLElement {
  const around = [...document.querySelectorAll('dialog:modal')].at(-1) ?? document.body;
  return around.querySelector<HTMLElement>(':scope > .unseen[role="status"]') ?? newPlace(around);
}

function newPlace(around: Element): HTMLElement {
  const place = document.createElement('p');
  place.className = 'unseen';
  place.role = 'status';
  around.append(place);
  return place;
}
