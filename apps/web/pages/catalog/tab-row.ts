import { html, nothing } from 'lit';
import { tabStore, tabs } from '#kit';
import { goToPage, pointOut } from '../client/index.ts';
import { type CatalogTab, change, state, TABS } from './state.ts';
import { loadConnectors } from './views/connectors.ts';

export function tabRow() {
  return html`
    ${state.inBrowser ? nothing : html`<button type="button" class="quiet" title="回到「我的数据」（优先打开申请页）" @click=${backToMyData}>← 返回我的数据</button>`}
    ${tabs('数据目录视图', TABS, state.tab, openTab)}
    ${state.adminUrl ? html`<a href=${state.adminUrl} target="_blank" rel="noreferrer" title="用应用市场账号登录，管理数据 KEY、授权与审批">数据资产后台</a>` : nothing}
    <p class="legend">
      <span><i class="cell l3"></i>已接入</span>
      <span><i class="cell missing"></i>未接入（置灰）</span>
      <span><i class="cell na"></i>不涉及</span>
    </p>
  `;
}

/** Connectors are probed at the first visit, and then only when the user asks: that calls real upstreams. */
export function openTab(tab: CatalogTab): void {
  change({ tab });
  for (const { id } of TABS) document.getElementById(`tab-${id}`)!.hidden = id !== tab;
  if (tab === 'connectors' && !state.connLoaded) void loadConnectors();
}

/** Shows where a system stands in the table, if it is listed there now. */
export function focusSystem(code: string): void {
  openTab('systems');
  requestAnimationFrame(() => {
    pointOut(`#tab-systems [data-system="${CSS.escape(code)}"]`);
  });
}

/** The page that asks for data opens with its form. */
function backToMyData(): void {
  tabStore.set('davudov.mydata.tab', 'apply');
  goToPage('mydata');
}
