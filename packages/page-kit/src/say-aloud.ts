/** Screen readers take their time, both to learn of a new place and to notice what is put there. */
const NOTICED_MS = 1000;
/** As much as a browser hands to them without a halt; cut between lines, where there are any. */
const PIECES = /.{1,8000}(?:\n|$)|.{1,8000}/gsu;

const toSay: string[] = [];
let mark = '';

/** Reads a text to those who listen instead of looking, once. What comes meanwhile is read after it. */
export async function sayAloud(text: string): Promise<void> {
  const isReading = toSay.length > 0;
  toSay.push(...(text.match(PIECES) ?? []));
  if (isReading) return;
  while (toSay.length) {
    const place = placeNow();
    if (!place) {
      surface().append(newPlace());
      await moment();
      continue;
    }
    mark = mark ? '' : '\u00a0'; // some readers take the same words for old ones
    place.textContent = toSay[0] + mark;
    await moment();
    const isHeard = place === placeNow(); // else a dialog has opened or closed
    await moment();
    place.textContent = ''; // else it is read again when a dialog above it closes
    if (isHeard) toSay.shift();
  }
}

const moment = () => new Promise((resolve) => setTimeout(resolve, NOTICED_MS));

const placeNow = () => surface().querySelector(':scope > .unseen[role="log"]');

/** Everything outside a modal dialog is hidden from them, this page too where the dialog is in the page around it. */
function surface(): Element {
  const pages = [window.frameElement?.ownerDocument, document];
  const dialogs = pages.map((page) => [...(page?.querySelectorAll('dialog:modal') ?? [])].at(-1));
  return dialogs.find(Boolean) ?? document.body;
}

function newPlace(): HTMLElement {
  const place = document.createElement('p');
  place.className = 'unseen';
  place.role = 'log'; // each text is news of its own, also to a reader who comes late
  return place;
}
