import { html } from 'lit';
import { keyed } from 'lit/directives/keyed.js';

/** What an app may do in its frame, and nothing else. */
const ALLOWED = 'allow-scripts allow-forms allow-same-origin';

/**
 * An app at work. It isn't told who shows it: when its frame loads another address, Firefox would pass it off as the page
 * around it. Each address has a frame of its own: one that changes its address would add to the steps that lead back.
 */
export function appFrame(address: string, title: string): unknown {
  keepFramesAt(new URL(address, location.href).origin);
  return keyed(
    address,
    html`<iframe src=${address} title=${title} sandbox=${ALLOWED} referrerpolicy="no-referrer"></iframe>`,
  );
}

let areFramesKept = false;

/**
 * Frames of this page show the gateway alone from now on. An app may ask no other server, but it could still carry its
 * data there by changing its address. The pages with apps frame nothing else.
 */
function keepFramesAt(gateway: string): void {
  if (areFramesKept) return;
  areFramesKept = true;
  const policy = document.createElement('meta');
  policy.httpEquiv = 'Content-Security-Policy';
  policy.content = `frame-src ${gateway}`;
  document.head.append(policy);
}
