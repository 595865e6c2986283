/** What the documents of the client tell each other: `type` is `davudov:<name>`, the other fields are that type's own. */
export interface ShellMessage {
  type: `davudov:${string}`;
  [field: string]: unknown;
}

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

/** Calls back for every message of one type, whoever sent it. */
export function onMessage(type: ShellMessage['type'], heard: (message: ShellMessage) => void): void {
  window.addEventListener('message', (event) => {
    if (event.data?.type === type) heard(event.data);
  });
}
