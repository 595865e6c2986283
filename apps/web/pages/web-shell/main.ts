import { html, nothing } from 'lit';
import { endSession, leaveAsDeveloper } from '#contracts/market-people';
import { type IconName, icon, mount } from '#kit';
import { $ } from '../client/dom.ts';
import { printFrame } from '../client/print-frame.ts';

interface Item {
  id: string;
  label: string;
  drawing: IconName;
  target: string;
  /** Its page has little to show without the desktop client. */
  needsDesktop?: boolean;
}

/** The server writes into the page where people find the market. */
const market = document.querySelector<HTMLMetaElement>('meta[name="market"]')?.content ?? '/market/';

const ITEMS: (Item | 'separator')[] = [
  { id: 'chat', label: '新工作', drawing: 'chat', target: '/web-chat.html' },
  { id: 'market', label: '应用市场', drawing: 'market', target: new URL(market, location.href).href },
  'separator',
  { id: 'catalog', label: '数据目录', drawing: 'data', target: '/catalog.html' },
  { id: 'apps', label: '我的应用', drawing: 'apps', target: '/apps.html', needsDesktop: true },
  { id: 'env', label: '我的算力', drawing: 'compute', target: '/env.html' },
  { id: 'selfcheck', label: '自检', drawing: 'check', target: '/selfcheck.html', needsDesktop: true },
  { id: 'settings', label: '设置', drawing: 'gear', target: '/settings.html', needsDesktop: true },
  { id: 'model', label: '模型与密钥', drawing: 'key', target: '/model.html', needsDesktop: true },
];

const NEEDS_DESKTOP = '该页依赖本机能力，请在桌面客户端使用';

let current = '';
const redraw = mount($('navigation'), () => ITEMS.map((item) => (item === 'separator' ? html`<hr>` : button(item))));
printFrame($('frame'));
$('leave').addEventListener('click', signOutOfMarket);
start();

/**
 * The account and what it became as a developer: the next person at this browser would else go on as them. The browser
 * sends this also while it leaves the page, and nobody waits for an answer.
 */
function signOutOfMarket(): void {
  for (const { path } of [endSession, leaveAsDeveloper]) navigator.sendBeacon(path);
}

/** A page named in the address opens even where the navigation doesn't offer it. */
function start(): void {
  const items = ITEMS.filter((item) => item !== 'separator');
  const [chat] = items;
  const named = items.find(({ id }) => id === (location.hash.slice(1) || 'chat'));
  if (!named || isOutside(named)) go({ ...chat!, label: '对话' });
  if (named) go(named);
}

function isOutside({ target }: Item): boolean {
  return target.startsWith('http');
}

function go(item: Item): void {
  const { id, label, target } = item;
  if (isOutside(item)) {
    window.open(target, '_blank', 'noopener');
    return;
  }
  // In place of the page shown: the way back leads out of here, not through all that was looked at.
  $<HTMLIFrameElement>('frame').contentWindow!.location.replace(`${target}?embed=1`);
  $('title').textContent = label;
  current = id;
  redraw();
}

function press(item: Item): void {
  if (item.needsDesktop) {
    $('title').textContent = NEEDS_DESKTOP;
    return;
  }
  go(item);
  if (!isOutside(item)) history.replaceState(null, '', `#${item.id}`);
}

function button(item: Item) {
  return html`<button type="button" class="quiet ${item.needsDesktop ? 'faded' : ''}"
    title=${item.needsDesktop ? NEEDS_DESKTOP : nothing} aria-current=${item.id === current ? 'page' : 'false'}
    @click=${() => press(item)}>${icon(item.drawing)}${item.label}</button>`;
}
