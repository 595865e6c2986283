/*
 * Starts the page: registers a drawing function for each part, opens the first tab, then finds the
 * gateway and loads everything. The head and the tab strip read `state` at each draw, so they can
 * be shown before any data is there and need just a redraw afterwards.
 */
import '../client/page.ts';
import { html, nothing } from 'lit';
import { tabs, whileBusy } from '#kit';
import { showPart } from '../client/index.ts';
import { findGateway } from '../data/gateway.ts';
import { applyTab } from './apply/apply-tab.ts';
import { assetsTab } from './assets/assets-tab.ts';
import { refreshAll } from './loading/refresh.ts';
import { initialTab, requestLogin, selectTab } from './navigation.ts';
import { requestsTab } from './requests/requests-tab.ts';
import { state, TABS } from './state.ts';

showPart('head', head);
showPart('tabs', () => tabs('我的数据视图', TABS, state.tab, (tab) => selectTab(tab)));
showPart('panel-assets', assetsTab);
showPart('panel-apply', applyTab);
showPart('panel-requests', requestsTab);
selectTab(initialTab());
void start();

async function start(): Promise<void> {
  const { base } = await window.davudovEnv.detect();
  // The gateway has to be known before refreshAll, whose first step already asks it for the
  // account.
  findGateway(() => base);
  await refreshAll();
}

function head() {
  // The login button needs `known` as well: before the account has been read, being logged out is
  // not yet a fact.
  const { known, loggedIn, name } = state.account;
  return html`
    <div class="grow">
      <h1>我的数据</h1>
      <p class="hint">看你能访问哪些数据、提交新的资产申请，并跟踪审批进度。</p>
    </div>
    <span class="tag ${loggedIn ? 'ok' : ''}">账号：${loggedIn ? name : '未登录'}</span>
    ${known && !loggedIn ? html`<button type="button" class="primary" @click=${requestLogin}>去登录</button>` : nothing}
    <button type="button" title="重新读取授权与申请" @click=${whileBusy(refreshAll)}>刷新</button>
  `;
}
