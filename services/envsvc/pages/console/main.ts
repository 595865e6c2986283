// The console of the environment service. It holds no address and no token: whoever serves it adds them.
import { consoleFrame } from '#kit';
import { alerts } from './alerts.ts';
import { builds } from './builds.ts';
import { canary } from './canary/view.ts';
import { environments } from './environments.ts';
import { history } from './history.ts';
import { hosts } from './hosts.ts';
import { ensure } from './loads.ts';
import { overview } from './overview.ts';
import { release } from './release/view.ts';

/** Parts of the page are drawn while the frame is still being made. */
const redraw = () => queueMicrotask(() => frame.redraw());

const summary = overview(redraw);
const places = environments(redraw);
const releasing = release(places.all, redraw);

const frame = consoleFrame({
  title: '环境管理台',
  subtitle: '托管环境 · 发布与运维',
  navigation: 'column',
  environment: () => summary.environment().text,
  environmentTip: () => summary.environment().tip,
  bar: summary.bar,
  foot: summary.foot,
  views: () => [
    summary.view,
    places.view,
    releasing.view,
    history(summary.nameEnvironment, redraw),
    canary(redraw),
    builds(releasing.fill, redraw),
    hosts(redraw),
    alerts(redraw),
  ],
  rewrite: (hash) => `#/${/^#\/([a-z]+)/.exec(hash)?.[1] ?? ''}`,
});
void ensure('overview');
void ensure('vms');
