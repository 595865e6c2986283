import { html } from 'lit';
import { pageState, tabStore } from '#kit';
import { leadTo } from '../client/index.ts';

/** Said wherever somebody needs the market and none is set up. */
export const NO_MARKET = '还没有设置应用市场的地址。到「设置 → 工程与服务」填写「应用中心」。';

/** The same of the data service. */
export const NO_DATA_SERVICE = '还没有设置数据资产服务。到「设置 → 工程与服务」填写「数据资产服务」和「DataAPIKEY」。';

/** Stands in place of what only that service could tell. */
export function notSetUp(text: typeof NO_MARKET | typeof NO_DATA_SERVICE) {
  return pageState({ state: 'empty', text, more: toSettings() });
}

/** The way to where both are set up. */
export function toSettings() {
  const lead = (event: Event) => {
    askForServices();
    leadTo('settings')(event);
  };
  return html`<a class="button" href="settings.html" @click=${lead}>去设置</a>`;
}

const WANTED = 'davudov.settings.card';

/** Has the settings open with the card of the services in sight. Inside the frame their address can't say so. */
export function askForServices(): void {
  tabStore.set(WANTED, 'svc');
}

/** Whether another page has sent the user to that card; true once. */
export function servicesWanted(): boolean {
  const wanted = location.hash === '#svc' || tabStore.get(WANTED) === 'svc';
  tabStore.remove(WANTED);
  return wanted;
}
