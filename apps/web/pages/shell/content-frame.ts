import { NO_MARKET } from '../cards/not-set-up.ts';
import { $, t } from '../client/index.ts';

interface FrameHooks {
  /** Gets each page that can be reached, to hear its keys. */
  loaded(page: Document): void;
  /** The user wants to leave a page that is not there. */
  back(): void;
  /** The user wants to set up what the page needs. */
  settings(): void;
}

/** What the frame was told to show: a view, `help` or `about`. */
let shown = '';
/** The client begins with it, or it is a new chat: the cursor belongs into its message box, unless it is in use. */
let toWrite = false;
/** The frame had the focus. Keys pressed while its next page loads would be lost there, so it waits outside. */
let toReturn = false;

/** The page that the frame was told to leave. Until the next one has come, it goes on with its work. */
let left: Document | null = null;

export function isLeaving(): boolean {
  return left !== null && left === documentOf($<HTMLIFrameElement>('frame'));
}

/** Replaces what the frame holds, so that the browser's way back leads out of the client, not to another view's page. */
export function loadPage(address: string, name: string, write = false): void {
  shown = name;
  toWrite = write;
  $('frameNote').hidden = true;
  $('frameLoading').hidden = false;
  const frame = $<HTMLIFrameElement>('frame');
  if (document.activeElement === frame) {
    toReturn = true;
    frame.blur();
  }
  left = documentOf(frame);
  frame.contentWindow?.location.replace(new URL(address, location.href));
}

export function watchContentFrame({ loaded, back, settings }: FrameHooks): void {
  const frame = $<HTMLIFrameElement>('frame');
  frame.addEventListener('load', () => {
    const page = documentOf(frame);
    $('frameLoading').hidden = true;
    const fault = faultOf(page);
    $('frameNoteText').textContent = fault;
    $('frameNote').hidden = !fault;
    $('frameNoteSettings').hidden = fault !== t(NO_MARKET);
    if (fault) page?.body?.replaceChildren(); // the bare text would show while the next page loads
    if (page) loaded(page);
    else frame.blur(); // keys pressed in there would be lost
    if (page && toReturn && document.activeElement === document.body) frame.focus();
    toReturn = false;
    if (toWrite && !document.activeElement?.closest('input, dialog')) page?.getElementById('input')?.focus();
  });
  $('frameNoteBack').addEventListener('click', back);
  $('frameNoteSettings').addEventListener('click', settings);
}

/** Null for a page of another origin, which nobody here can read, and for the browser's own error page. */
function documentOf(frame: HTMLIFrameElement): Document | null {
  try {
    return frame.contentDocument;
  } catch {
    return null;
  }
}

/** A service that is not set up, or a fault, answers with bare text: say it in the client's own way. */
function faultOf(page: Document | null): string {
  if (shown === 'market') {
    if (!page || page.contentType === 'text/html') return '';
    const unset = page.body?.textContent?.includes('bad upstream url');
    return t(unset ? NO_MARKET : '应用市场现在连不上，稍后再试。');
  }
  return page?.contentType === 'text/html' ? '' : t('页面现在打不开，稍后再试。');
}
