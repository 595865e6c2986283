/*
 * Keeps the account button in the bar up to date and opens its menu. `loadAccount` reads who is
 * signed in into `account`, `paintAccount` writes that to the bar, and the menu takes its entries
 * from the same object. An empty name stands for signed out throughout. The status is read again
 * each time the window gets the focus.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { latest, layer, toast } from '#kit';
import { $, t } from '../client/index.ts';
import { accountStatus } from '../data/client/accounts.ts';
import { go } from './navigate.ts';
import { goLogin, logoutToAccountless, openMarketConsole } from './sign-in.ts';
import type { View } from './views.ts';

const ENTRIES: { view: View; label: string; keys: string }[] = [
  { view: 'model', label: '模型与密钥', keys: 'Ctrl+7' },
  { view: 'settings', label: '设置', keys: 'Ctrl+6' },
  { view: 'selfcheck', label: '自检', keys: 'Ctrl+5' },
  { view: 'display', label: '语言字号调整', keys: '' },
];

/**
 * A role that is missing here is shown under its own name.
 */
const ROLE_LABEL: Record<string, string> = { admin: '管理员', ops: '运维', user: '用户' };

const REGISTERED_MS = 10_000;

const newest = latest();

/**
 * Replaced as a whole, so that a name is never shown with another account's email or role.
 */
let account = { name: '', email: '', role: '' };

export function bindAccount(): void {
  $('account').addEventListener('click', openMenu);
  $('account').addEventListener('keydown', (event) => {
    if (event.key !== 'ArrowDown') return;
    // Keeps the arrow key from also scrolling the page.
    event.preventDefault();
    if ($('account').ariaExpanded !== 'true') openMenu();
  });
  $('marketAdmin').addEventListener('click', openMarketConsole);
  window.addEventListener('focus', loadAccount); // the user may have signed in with the system's browser
  greetRegistered();
}

/** Somebody who has just registered comes back signed out: that is no failure. Said once, not at every reload. */
function greetRegistered(): void {
  const address = new URL(location.href);
  if (address.searchParams.get('registered') !== '1') return;
  address.searchParams.delete('registered');
  // Rewrites the address without a new history entry, so neither a reload nor the way back brings
  // the notice again. Other parameters stay: `?registered=1&x=2` becomes `?x=2`.
  history.replaceState(null, '', address);
  toast(`${t('注册申请已提交')}${t('。管理员审批通过后，即可用这个账号登录Tarnello。')}`, 'ok', REGISTERED_MS);
}

/** Reads who is signed in. The client works without an account; a failure leaves the bar as it was. */
export async function loadAccount(): Promise<void> {
  const signal = newest();
  const reply = await accountStatus({ signal });
  // Several reads can overlap when the window gets the focus repeatedly. An aborted signal means
  // that a newer read has taken over, and this late reply must not overwrite its result.
  if (signal.aborted || !reply.ok) return;
  const { currentUser, email, role } = reply.data;
  account = { name: currentUser ?? '', email: email ?? '', role: role ?? '' };
  paintAccount();
}

export function paintAccount(): void {
  const { name } = account;
  $('accName').textContent = name || t('未登录');
  $('accAvatar').textContent = letter();
  $('accGo').textContent = t(name ? '账号' : '去登录');
  $('account').ariaLabel = name
    ? `${t('账号')}：${name}，左键打开账号菜单`
    : `${t('账号')}：${t('未登录')}，左键打开账号菜单`;
}

function letter(): string {
  // Spreading splits the name into whole code points, so a leading emoji is not cut in half. An
  // empty name gives `?`.
  return [...account.name][0]?.toUpperCase() ?? '?';
}

function openMenu(): void {
  const { name, email, role } = account;
  // `menu` is assigned only further down; that works because the inner function reads it at the
  // click, not while the content is drawn. The menu closes first, so that it is gone before the
  // action opens anything else.
  const choose = (act: () => void) => () => {
    menu.close();
    act();
  };
  const entry = (label: string, act: () => void, keys = ''): TemplateResult =>
    html`<button type="button" role="menuitem" @click=${choose(act)}>${t(label)}<kbd>${keys}</kbd></button>`;
  // Empty parts are dropped with their separator: role `admin` without an email gives just the
  // translated role, and with neither it says only that somebody is signed in.
  const meta = [email, t(ROLE_LABEL[role] ?? role)].filter(Boolean).join(' · ') || t('已登录');
  const userBox = () => html`
    <button
      type="button"
      role="menuitem"
      class="user-box"
      title=${t('点击退出当前账号')}
      aria-label="退出当前账号：${name}"
      @click=${choose(signOut)}
    >
      <span class="avatar" aria-hidden="true">${letter()}</span>
      <span class="grow"><b class="cut">${name}</b><small class="cut">${meta}</small></span>
    </button>`;
  const menu = layer({
    kind: 'menu',
    label: t('账号'),
    class: 'account-menu',
    at: $('account'),
    // Signed out, the box with the user is left out and the last entry leads to the sign-in.
    content: () => html`
      ${name ? userBox() : nothing}
      ${ENTRIES.map(({ view, label, keys }) => entry(label, () => go(view), keys))}
      ${name ? entry('退出登录', signOut) : entry('去登录', () => void goLogin())}
    `,
  });
}

function signOut(): void {
  void logoutToAccountless(async () => {
    // Emptied and painted before the reload, because a failed `loadAccount` leaves the bar as it
    // is and would go on showing the old name.
    account = { name: '', email: '', role: '' };
    paintAccount();
    await loadAccount();
  });
}
