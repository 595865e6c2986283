/*
 * Decides what a visitor sees while no developer's view is open, and draws it. Fixed entrances
 * cover signing in, having left and being an administrator; `refusalOf` turns a refused reply into
 * another one. `entranceView` draws whichever it gets, so a new reason needs only data unless it
 * needs a new button.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { Reply } from '#kit';

/** What stands in place of the apps while nobody is in. */
export interface Entrance {
  title: string;
  hint: string;
  message?: string;
  /**
   * Names of buttons in the order they appear; without them there is no row of buttons.
   */
  actions?: readonly ('market' | 'sign-in' | 'console' | 'retry')[];
}

export const ENTERING: Entrance = {
  title: '正在进入开发者后台…',
  hint: '正在用Tarnello 账号自动登录，不用再输邮箱密码。',
};

export const LEFT: Entrance = {
  title: '已退出开发者后台',
  hint: '重新打开本页会用Tarnello 账号自动登录，不用再输邮箱密码。',
  message: '已退出',
};

/** Administrators own no apps here, and the browser's console session wins over a developer's. */
export const ADMINISTRATOR: Entrance = {
  title: '当前是市场管理员会话',
  hint: '管理员请在市场控制台管理应用；要以开发者身份进入，请先在市场控制台退出登录。',
  actions: ['console', 'retry'],
};

/**
 * Texts by the error code of a 403. A code that isn't here falls back to the market's message.
 */
const AUTH_REASON_TEXT: Record<string, string> = {
  dev_pending: '开发者身份还在等市场管理员审批；通过后再打开本页即可自动进入，不用再登录。',
  dev_rejected: '开发者身份未通过审核，请到应用市场处理或联系市场管理员。',
  dev_disabled: '开发者身份已停用，请到应用市场处理或联系市场管理员。',
  dev_forbidden:
    '当前账号还没有开发者权限。请联系管理员在应用市场控制台「使用者与授权」里把「应用市场」分配为开发者；分配后重新打开本页即可进入。',
  user_pending: '账号还在等 ops/admin 审批；审批通过并由管理员分配开发者权限后再登录。',
  user_disabled: '账号已停用，请联系市场管理员。',
};

/** Why somebody isn't let in, and what to do about it. */
export function refusalOf({ status, body, message }: Pick<Reply<unknown>, 'status' | 'body' | 'message'>): Entrance {
  if (status === 403) {
    // Without a body this becomes the text "undefined", which matches no code. The lookup below
    // takes own keys only, as a code like `toString` would otherwise find an inherited function
    // instead of a text.
    const code = String(body?.error);
    return {
      title: code === 'dev_forbidden' ? '还没有开发者权限' : '开发者身份不可用',
      hint:
        (Object.hasOwn(AUTH_REASON_TEXT, code) && AUTH_REASON_TEXT[code]) ||
        message ||
        '当前账号没有开发者权限，请到应用市场处理。',
      actions: ['market', 'sign-in'],
    };
  }
  // Nobody is signed in to the account either, so signing in is the one thing offered.
  if (status === 401) {
    return {
      title: '请先在Tarnello 账号登录',
      hint: '已有账号请先登录Tarnello 账号（与应用市场同一账号），再打开本页会自动进入开发者后台；还没有账号可在同一个登录页注册，等 ops/admin 审批后由管理员分配开发者权限。',
      actions: ['sign-in'],
    };
  }
  // Whatever is neither 403 nor 401 ends here, status 0 and a 400 included; trying again is what's
  // left.
  return { title: '应用市场不可达', hint: '连不上应用市场，请检查网络或稍后重试。', actions: ['retry'] };
}

export function entranceView({ title, hint, message, actions = [] }: Entrance, retry: () => void): TemplateResult {
  // Encoded because it travels as the value of a query parameter and has colons and slashes of its
  // own.
  const back = encodeURIComponent(`${location.origin}/market/dev/`);
  const views = {
    market: html`<a class="button" href="/market/user/">去应用市场处理</a>`,
    'sign-in': html`<a class="button primary" href="/market/user/?client=tarnello&redirect=${back}">去登录 / 注册Tarnello 账号</a>`,
    console: html`<a class="button primary" href="/market/console/">市场控制台</a>`,
    retry: html`<button type="button" @click=${retry}>重试</button>`,
  };
  return html`
    <section class="entry-card" aria-live="polite">
      <h2>${title}</h2>
      <p>${hint}</p>
      ${message ? html`<p class="done">${message}</p>` : nothing}
      ${actions.length ? html`<div class="row">${actions.map((name) => views[name])}</div>` : nothing}
    </section>`;
}
