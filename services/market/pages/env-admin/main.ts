// Where environments are looked after: all of them, the requests for new ones, and the environment service's console.
import { html } from 'lit';
import { consoleFrame, otherConsoles } from '#kit';
import { loadHealth } from '../calls/apps.ts';
import { askInOwnWay } from '../calls/market.ts';
import { consoles } from './consoles.ts';
import { environments } from './environments.ts';
import { requests } from './requests.ts';
import { isReadOnly, rightsText, send, session } from './session.ts';

askInOwnWay({ send });

/** Parts of the page are drawn while the frame is still being made. */
const redraw = () => queueMicrotask(() => frame.redraw());

const all = environments(redraw);
const queue = requests(redraw, all.load);
const { overview, release, history, canary, builds, hosts, alerts } = consoles(redraw);
const views = [overview, all.view, queue.view, release, history, canary, builds, hosts, alerts];
let project = '…';

const frame = consoleFrame({
  title: '环境管理台',
  subtitle: '算力环境 · 全工程视图',
  documentTitle: '环境管理台',
  navigation: 'column',
  session,
  signOutLabel: () => '退出',
  views: () => views,
  environment: () => `环境 ${project}`,
  ways: () => otherConsoles('/env/console/', true),
  foot: () => html`<div>统一账号${isReadOnly ? ' · 只读' : ''}</div><div>${rightsText}</div>`,
  rewrite: (hash) => `#/${viewFromHash(hash)}`,
});

void all.load();
void queue.load();
void loadHealth().then(({ data }) => {
  project = data?.environmentId || project;
  redraw();
});

/** What follows the name is passed over; what names no view means the environments. */
function viewFromHash(hash: string): string {
  const name = /^#\/([A-Za-z]+)/.exec(hash)?.[1];
  return views.find(({ id }) => id === name)?.id ?? 'envs';
}
