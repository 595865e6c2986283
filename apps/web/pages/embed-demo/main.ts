/*
 * Shows three pages in frames side by side, hands a chosen theme down to them, and logs what they
 * report by message.
 */
import '../client/page.ts';
import { html, render } from 'lit';
import { $ } from '../client/index.ts';

const market = new URLSearchParams(location.search).get('market') || '/market/';
/**
 * The market's address may bring its own query: `/market/` becomes `/market/?embed=1`, and
 * `/market/?a=1` becomes `/market/?a=1&embed=1`.
 */
const PANELS = [
  ['数据目录', 'shell.html?embed=1&section=catalog'],
  ['应用中心', 'shell.html?embed=1&section=apps'],
  ['应用市场', `${market}${market.includes('?') ? '&' : '?'}embed=1`],
] as const;

// An address is resolved against this page before its protocol is looked at, so relative ones
// pass; with anything but http or https the frame's `src` stays empty.
render(
  PANELS.map(
    ([title, address]) => html`<section>
      <header><h2>${title}</h2><span class="hint cut" title=${address}>${address}</span></header>
      <iframe title=${title} src=${/^https?:$/.test(new URL(address, location.href).protocol) ? address : ''}></iframe>
    </section>`,
  ),
  $('panels'),
);

$('themes').addEventListener('click', ({ target }) => {
  const theme = (target as HTMLElement).dataset.themeChoice;
  if (!theme) return;
  document.documentElement.dataset.theme = theme;
  for (const frame of document.querySelectorAll('iframe')) {
    frame.contentWindow?.postMessage({ type: 'davudov:host', action: 'theme', theme }, '*');
  }
  log(`已下发主题：${theme}`);
});

window.addEventListener('message', ({ data }) => {
  if (data?.type === 'davudov:ready') log(`子框架就绪：section=${data.section} theme=${data.theme}`);
  if (data?.type === 'davudov:nav') log(`子框架内部导航到：${data.section}`);
});

/**
 * Each message takes the place of the one before.
 */
function log(text: string): void {
  $('log').textContent = text;
}
