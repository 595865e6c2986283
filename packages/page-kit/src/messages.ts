import type { Unchecked } from '#contracts/call';

/** What the documents of the client tell each other, by name, and what each message says. */
interface Messages {
  /** The frame page shows another of its views, or a conversation. */
  goto: { view: string; session?: string };
  login: { return?: string };
  palette: object;
  shortcuts: object;
  'new-session': object;
  /** The chat works on a turn, or no longer. */
  busy: { busy: boolean; text?: string };
  /** The chat's session has a name. */
  session: { id: string; title: string };
  'sessions-cleared': object;
  'config-changed': object;
  theme: { theme: string };
  prefs: { lang: string; font: string };
  /** From a system that shows the client within a page of its own, and what it hears in return. */
  host: { action: 'theme' | 'ping' | 'navigate'; theme?: string; section?: string };
  ready: { section: string; theme: string };
  nav: { section: string };
}

/** One of them as it is sent: `type` is `davudov:<name>`, the other fields are that type's own. */
export type ShellMessage = { [Name in keyof Messages]: { type: `davudov:${Name}` } & Messages[Name] }[keyof Messages];

/**
 * Tells the page around this one, or this page itself when it stands alone. `origin` names who may read it: give the
 * page's own for whatever holds the user's words.
 */
export function tellShell(message: ShellMessage, origin = '*'): void {
  post(window.parent, message, origin);
}

/** Tells the page around this one and every frame inside it. */
export function tellFrames(message: ShellMessage): void {
  if (window.parent !== window) post(window.parent, message, '*');
  tellChildren(message);
}

/** Tells every frame inside this page. */
export function tellChildren(message: ShellMessage): void {
  for (const frame of document.querySelectorAll('iframe')) post(frame.contentWindow, message, '*');
}

function post(target: Window | null, message: ShellMessage, origin: string): void {
  try {
    target?.postMessage(message, origin);
  } catch {
    // a window that is gone or refuses hears nothing
  }
}

/** Calls back for every message of one type from a page next to this one: nobody has looked at its values yet. */
export function onMessage<Type extends ShellMessage['type']>(
  type: Type,
  heard: (message: Unchecked<Extract<ShellMessage, { type: Type }>>) => void,
): void {
  window.addEventListener('message', ({ data, source, origin }) => {
    // whoever clicks on a notice hears from a page that may be gone by then
    const isOwn = source === null && origin === location.origin;
    if (data?.type === type && (isOwn || isNeighbour(source))) heard(data);
  });
}

/** Whether it is this page, the one around it or one right in it. An app is none: its frame is a sandbox. */
function isNeighbour(source: MessageEventSource | null): boolean {
  if (source === window || source === window.parent) return true;
  const frames = document.querySelectorAll('iframe:not([sandbox])');
  return [...frames].some((frame) => (frame as HTMLIFrameElement).contentWindow === source);
}
