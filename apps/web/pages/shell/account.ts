import { html } from 'lit';
import { withoutSlash } from '#common/text';
import { layer, toast } from '#kit';
import { $, desktopBridge, t } from '../client/index.ts';
import { accountStatus } from '../data/accounts.ts';
import { serviceSettings } from '../data/services.ts';
import { go } from './navigate.ts';
import type { View } from './views.ts';

const ENTRIES: { view: View; label: string; keys: string }[] = [
  { view: 'model', label: '模型与密钥', keys: 'Ctrl+7' },
  { view: 'settings', label: '设置', keys: 'Ctrl+6' },
  { view: 'selfcheck', label: '自检', keys: 'Ctrl+5' },
  { view: 'display', label: '语言字号调整', keys: '' },
];

let name = '';

export function bindAccount(): void {
  $('account').addEventListener('click', openMenu);
  $('marketAdmin').addEventListener('click', openMarketConsole);
}

/** Reads who is signed in. The client works without an account. */
export async function loadAccount(): Promise<void> {
  const reply = await accountStatus();
  if (reply.ok) name = reply.data.currentUser ?? '';
  paintAccount();
}

export function paintAccount(): void {
  $('accName').textContent = name || t('未登录');
  $('accAvatar').textContent = [...name][0]?.toUpperCase() ?? '?';
  $('account').ariaLabel = `${t('账号')}：${name || t('未登录')}`;
}

function openMenu(): void {
  const menu = layer({
    kind: 'menu',
    label: t('账号'),
    at: $('account'),
    content: () =>
      html`${ENTRIES.map(
        ({ view, label, keys }) => html`<button
        type="button"
        role="menuitem"
        @click=${() => {
          menu.close();
          go(view);
        }}
      >
        ${t(label)}<kbd>${keys}</kbd>
      </button>`,
      )}`,
  });
}

/** The market's back office signs in by itself: it gets an address and nothing else. */
async function openMarketConsole(): Promise<void> {
  const services = await serviceSettings();
  if (!services.ok) return toast(t('本地服务未响应'));
  const base = withoutSlash(services.data.center.base);
  if (!base) return toast(t('还没有设置应用市场的地址。可以在「设置」里填写。'));
  const address = new URL(`${base}/market/console/`, location.href).href;
  const bridge = desktopBridge();
  if (!bridge?.openExternal) window.open(address, '_blank', 'noopener,noreferrer');
  else bridge.openExternal(address).catch((error) => console.warn('[shell] 打开应用市场后台失败', error));
}
