/*
 * Shows one app to its developer: a head with state strip and blockers, tab links, and the tab
 * that the address names. One answer feeds all tabs, so changing the tab only selects another part
 * of the same view. The upload form is the one thing kept between drawings; it is made or updated
 * when an answer arrives and handed down to the versions tab.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { type MyApp, myApp } from '#contracts/market-center-views';
import { type Address, fileSize, orDash, pageState, type Reply } from '#kit';
import { card } from '../../shared/blocks.ts';
import { placesText, stateStrip } from '../apps/states.ts';
import { blockerBanner, empty, head, tabLinks, unreachable } from '../parts.ts';
import { notGathered, type Screen, screen } from '../screen.ts';
import { appBadge } from '../words.ts';
import { deployTab } from './deployment.ts';
import { listingTab } from './listing.ts';
import { overviewTab } from './overview.ts';
import { reviewTab } from './review.ts';
import { type Upload, uploadForm, versionsTab } from './versions.ts';

/**
 * The keys are the values of `tab` in the address and have to match the cases in `bodyOf`; their
 * order is the order of the links.
 */
const TABS = {
  overview: '概览',
  versions: '版本',
  deploy: '部署',
  review: '审核',
  listing: '市场信息',
  settings: '设置',
};

/** One app, for the developer who owns it. */
export function workbench(): Screen {
  // Lives as long as the screen, beyond single answers and drawings.
  let upload: Upload | null = null;
  return screen({
    // The address is `#/my/<appId>`, so the id is the second part of the path. The route has to
    // guarantee it, as the `!` checks nothing.
    from: ({ path }) => [myApp, { appId: path[1]! }],
    took({ app, versions }) {
      const newest = versions[0]?.version;
      // For the same app the form stays and only learns the newest version, which keeps what was
      // typed. Another app gets a new form, because the upload address is bound to the id given at
      // creation.
      if (upload?.appId === app.appId) upload.follow(newest);
      else upload = uploadForm(app.appId, newest);
    },
    // Relies on `took` having run before the first drawing; until then there is no form.
    shown: (view, address) => shown(view, address, upload!),
    failed: (reply, again) =>
      reply.status === 401 || reply.status === 403 ? notYours(reply) : notGathered('应用工作台')(reply, again),
  });
}

function shown(view: MyApp, { query }: Address, upload: Upload): TemplateResult {
  const { app, states, deploy, listing, versions, blockers, nextAction } = view;
  // `||` also turns an empty `?tab=` into the overview.
  const tab = query.get('tab') || 'overview';
  // Empty parts get a substitute text, so the line has four parts whatever the app lacks.
  const line = [
    app.typeLabel,
    app.categoryName || '其他',
    `负责人 ${orDash(app.owner.name)}`,
    app.description || '（没有简介）',
  ];
  return html`
    ${head({
      crumb: [{ label: '我的应用', href: '#/my' }, app.appId],
      title: html`${app.name || app.appId} ${appBadge(states.app.state)}`,
      line: line.join(' · '),
      mode: '开发者视图',
    })}
    ${deploy.state === 'unknown' ? unreachable() : nothing}
    ${stateStrip(view, {
      version: fileSize(versions[0]?.size),
      deploy: placesText(deploy),
      listing: `可见 ${orDash(listing.currentVersion)} · 完整度 ${listing.completeness.percent}%`,
    })}
    ${blockerBanner(blockers, nextAction.code === 'none' ? '（下一步：无待办）' : '')}
    ${tabLinks(`#/my/${encodeURIComponent(app.appId)}`, TABS, tab)}
    ${bodyOf(tab, view, upload)}`;
}

/**
 * `settings` has no case of its own and lands in the default, as does any id that isn't known.
 */
function bodyOf(tab: string, view: MyApp, upload: Upload): TemplateResult {
  switch (tab) {
    case 'overview':
      return overviewTab(view);
    case 'versions':
      return versionsTab(view, upload);
    case 'deploy':
      return deployTab(view);
    case 'review':
      return reviewTab(view);
    case 'listing':
      return listingTab(view);
    default:
      return card({ title: '设置', content: empty('阶段 4 实现', '协作者、转让、归档、删除申请将在这里。') });
  }
}

function notYours({ status, body, message }: Reply<unknown>): unknown {
  // Matters for 403 only, where it separates a foreign app from a session that isn't a
  // developer's. A 401 is told as not logged in, whatever the body says.
  const refused = body?.error === 'not_owner' ? '这不是你的应用' : '当前不是开发者会话';
  return [
    head({ title: '应用工作台', line: '开发者视图' }),
    pageState({ state: 'forbidden', text: status === 403 ? refused : '还没有登录', more: message }),
    html`
      <p class="row ways">
        <a class="button" href="#/my">回我的应用 →</a>
        <a class="button" href="/market/dev/">开发者入口 →</a>
      </p>`,
  ];
}
