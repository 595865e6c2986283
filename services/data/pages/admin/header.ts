/*
 * Builds what the admin page's frame shows about the session and the service: the environment, the
 * user with the way out, and the service's health. `signedOn` splits the behaviour in two: a
 * signed-in session asks the market who the approver is, while a direct connection works with a
 * token typed into the page's own form. The loaders write `identity`, `isAdministrator` and
 * `health`, which live in the closure, and then call `redraw`; the drawing functions read them at
 * that moment. A change to these variables without a redraw would stay unseen.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { type DataServiceHealth, dataApprover, dataServiceHealth } from '#contracts/data-service';
import { consoleSignOut, signOut as endAccount } from '#contracts/market-people';
import { otherConsoles, wayTo, whileBusy } from '#kit';
import { ApiError, adminToken, askData, askMarket, forgetToken, keepToken, signedOn } from './api.ts';
import { toast } from './say.ts';

export interface Header {
  environment: () => string;
  /** The ways to the other consoles, who works here and the way out, for the top bar. */
  bar: () => TemplateResult;
  /** How the service is, in two lines. */
  status: () => TemplateResult;
  loadStatus: () => Promise<void>;
  loadIdentity: () => Promise<void>;
}

export function header(redraw: () => void, refreshAll: () => Promise<void>): Header {
  let identity = '正在确认身份…';
  let isAdministrator = false;
  // Null until the first answer; after that it holds whichever came last, the health or the error.
  // A failed refresh therefore replaces good figures instead of leaving stale ones on show.
  let health: DataServiceHealth | ApiError | null = null;
  // Settled once, while the header is made, so the form has to be in the page by then. `bar`
  // renders this same element, which moves it into the top bar with its listeners and typed text
  // intact.
  const tokenEntry = signedOn ? removeTokenEntry() : wireTokenEntry(refreshAll);

  async function loadStatus(): Promise<void> {
    try {
      health = await askData(dataServiceHealth);
    } catch (fault) {
      health = fault as ApiError;
    }
    redraw();
  }
  async function loadIdentity(): Promise<void> {
    // A failed lookup still ends in a text, so the bar does not stay at the waiting message
    // because of, say, a network error. A refusal takes another way, inside `nameOfApprover`.
    identity = signedOn ? await nameOfApprover().catch(() => '已登录') : '直连数据服务（应急通道）';
    redraw();
  }
  async function signOut(): Promise<void> {
    if (!signedOn) {
      forgetToken();
      return refreshAll();
    }
    const ends = [endAccount, consoleSignOut].map((end) => askMarket(end, {}, null, { allow401: true }));
    // Both sign-outs are asked for at once, and `allSettled` waits for both without throwing. One
    // that fails neither stops the other nor keeps the user from reaching the login page.
    await Promise.allSettled(ends);
    location.assign('/data/admin/login');
  }
  async function nameOfApprover(): Promise<string> {
    try {
      const { name, roleLabel, admin } = (await askMarket(dataApprover)).actor;
      // Set before `loadIdentity` redraws, because `bar` hands it to `otherConsoles` when it draws
      // the links.
      isAdministrator = admin;
      return `已登录：${name || '审批人'}${roleLabel ? `（${roleLabel}）` : ''}`;
    } catch (fault) {
      // A refusal keeps the text that already stands, where other faults go up to `loadIdentity`
      // and become the plain signed-in text.
      if ((fault as ApiError).refused) return identity;
      throw fault;
    }
  }

  return {
    // Not loaded yet, failed and loaded without an id all come out as the same dash.
    environment: () => `环境 ${(!(health instanceof ApiError) && health?.environmentId) || '—'}`,
    bar: () => html`
      ${signedOn ? otherConsoles('/data/admin/', isAdministrator).map(wayTo) : nothing}
      <span class="cut" title=${identity}>${identity}</span>
      <button type="button" class="small quiet" @click=${whileBusy(signOut)}>${signedOn ? '退出登录' : '清除令牌'}</button>
      ${tokenEntry}`,
    status: () => html`
      <div class="service-status">
        <div>${statusText(health)}</div>
        <button type="button" class="small quiet link" @click=${whileBusy(loadStatus)}>刷新服务状态</button>
      </div>`,
    loadStatus,
    loadIdentity,
  };
}

function statusText(health: DataServiceHealth | ApiError | null): unknown {
  if (!health) return '服务状态加载中…';
  if (health instanceof ApiError) return html`<span class="fault" role="alert">${health.message}</span>`;
  const { capabilities = '—', authzEnabled, adminConfigured, uptimeSec = '—', engine } = health;
  const figures = [
    `能力 ${capabilities} 个`,
    `认证 ${authzEnabled ? '开启' : '关闭'}`,
    `管理面 ${adminConfigured ? '已开启' : '关闭'}`,
    `运行 ${uptimeSec}s`,
  ];
  return html`<span class="good">运行中</span> · ${figures.join(' · ')}<div class="hint">上游 Engine：${engine || '—'}</div>`;
}

/** The market takes it out of the page; an older one may not. */
function removeTokenEntry(): undefined {
  document.querySelector('#token-entry')?.remove();
}

function wireTokenEntry(refreshAll: () => Promise<void>): HTMLElement {
  const entry = document.querySelector<HTMLFormElement>('#token-entry')!;
  entry.querySelector('input')!.value = adminToken();
  const load = whileBusy(async () => {
    if (!adminToken()) return toast('先填管理令牌', 'bad');
    keepToken();
    await refreshAll();
  });
  // The token is handled in script; without this, submitting the form would make the browser
  // navigate and lose the page's state.
  entry.addEventListener('submit', (event) => event.preventDefault());
  entry.querySelector('#token-load')!.addEventListener('click', load); // which Enter in the field does, too
  entry.querySelector('#token-clear')!.addEventListener('click', forgetToken);
  return entry;
}
