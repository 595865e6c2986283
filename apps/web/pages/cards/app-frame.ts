import { html } from 'lit';
import { keyed } from 'lit/directives/keyed.js';

/** What an app may do in its frame, and nothing else. */
const ALLOWED = 'allow-scripts allow-forms allow-same-origin';

/**
 * An app at work. It isn't told who shows it: when its frame loads another address, Firefox would pass it off as the page
 * around it. Each address has a frame of its own: one that changes its address would add to the steps that lead back.
 */
export function appFrame(address: string, title: string): unknown {
  return keyed(
    address,
    html`<iframe src=${address} title=${title} sandbox=${ALLOWED} referrerpolicy="no-referrer"></iframe>`,
  );
}
