// The administrators' console of the market.
import { html } from 'lit';
import { consoleFrame, otherConsoles } from '#kit';
import { askInOwnWay } from '../calls/market.ts';
import { safeRedirectTarget } from '../user/address.ts';
import { currentAddress } from './address.ts';
import { known, lookAround, page, readHealth } from './known.ts';
import { redrawDrawer } from './linked-drawer.ts';
import { asOperator, forReviewers, session } from './session.ts';
import { viewsHere } from './views.ts';

/** Another page of the market sent somebody here to sign in. */
const here = new URL(location.href);
/**
 * Read once as the page loads, so later changes of the hash don't alter it.
 */
const elsewhere = safeRedirectTarget(here.searchParams.get('redirect') ?? '', here);

askInOwnWay(asOperator);
session.onChange((person) => {
  // `replace` keeps this page out of the history, so that Back doesn't lead here and straight on
  // again.
  if (person && elsewhere) location.replace(elsewhere);
  else if (person) void (forReviewers ? readHealth() : lookAround());
});

const frame = consoleFrame({
  title: '市场控制台',
  subtitle: '应用市场 · 管理后台',
  documentTitle: 'Tarnello 市场控制台',
  navigation: 'column',
  session,
  // Somebody who is being sent on gets no views: the console stays empty until the browser has
  // left.
  views: (person) => (person && !elsewhere ? viewsHere() : []),
  environment: () => `环境 ${known.environmentId || '…'}`,
  ways: () => (forReviewers ? [] : otherConsoles('/market/console/', true)),
  foot: () => html`市场 ${known.version}<br>统一账号 · 文件台账`,
  rewrite: currentAddress,
});
// Until this line a redraw does nothing, so `known` may change before there is a frame. The open
// drawer is updated along with it.
page.redraw = () => {
  frame.redraw();
  redrawDrawer();
};
