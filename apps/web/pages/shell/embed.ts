import { onMessage, type ShellMessage, tellShell } from '#kit';
import { applyHostTheme } from '../client/index.ts';
import { go } from './navigate.ts';
import { checkNetwork } from './status/network.ts';
import { isView, replacePages, type View } from './views.ts';

const NETWORK_MS = 30_000;
const address = new URLSearchParams(location.search);

/** Whether another system shows a view as a block of its own page. Who signs in, and how, is then its business. */
export function isEmbedded(): boolean {
  return address.get('embed') === '1';
}

/** Tells the page around this one; nobody when there is none. */
export function postToHost(message: ShellMessage): void {
  if (window.parent !== window) tellShell(message);
}

export function initEmbed(): void {
  document.body.classList.add('embed');
  document.documentElement.dataset.embed = '1';
  applyHostTheme(address.get('theme'));
  const source = URL.parse(address.get('src') || 'about:blank', location.href);
  if (source && /^https?:$/.test(source.protocol)) replacePages(source.href);

  const named = address.get('section')?.trim() ?? null;
  const section: View = isView(named) ? named : 'catalog';
  go(section, true);
  void checkNetwork();
  setInterval(checkNetwork, NETWORK_MS);

  const ready = () =>
    postToHost({ type: 'davudov:ready', section, theme: document.documentElement.dataset.theme || 'brand' });
  onMessage('davudov:host', ({ action, theme, section: asked }) => {
    if (action === 'theme') applyHostTheme(theme);
    else if (action === 'ping') ready();
    else if (action === 'navigate' && typeof asked === 'string' && isView(asked)) {
      go(asked, true);
      postToHost({ type: 'davudov:nav', section: asked });
    }
  });
  setTimeout(ready);
}
