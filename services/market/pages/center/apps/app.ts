/*
 * Draws the page about one app from a single `CenterApp` reply. `oneApp` takes the app's id from
 * the address and names the call; `shown` then puts the head, the strip of states and the tab
 * links above the body that `bodyOf` picks. The open tab lives in the address as `tab`, so
 * changing it is a plain link and no state is kept here. Tabs differ only in which parts of the
 * view they draw.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { cutPoints } from '#common/text';
import { type CenterApp, centerApp } from '#contracts/market-center-views';
import { type Address, dayAndTime, fileSize, orDash } from '#kit';
import { card } from '../../shared/blocks.ts';
import { away, blockerBanner, empty, gateTable, head, rowsTable, tabLinks, unreachable } from '../parts.ts';
import { notGathered, type Screen, screen } from '../screen.ts';
import { appBadge, envTypeBadge, versionBadge } from '../words.ts';
import { deployTab } from './deployment.ts';
import { environmentLine } from './environments.ts';
import { listingTab } from './listing.ts';
import { auditTab, grantsTab } from './records.ts';
import { placesText, stateStrip } from './states.ts';

/**
 * The keys are the values of `tab` in the address and must match the cases in `bodyOf`, where
 * `audit` has no case of its own and is reached by the default.
 */
const TABS = {
  overview: '概览',
  versions: '版本',
  deploy: '部署',
  review: '审核',
  listing: '市场信息',
  grants: '授权',
  audit: '审计',
};

/** Everything about one app. */
export function oneApp(): Screen {
  return screen({
    from: ({ path }) => [centerApp, { appId: path[1]! }],
    shown,
    // A 404 means that there is no such app and gets a page saying so. Other failures are left to
    // `notGathered`, which is also given `again`.
    failed: (reply, again, { path }) =>
      reply.status === 404
        ? [head({ title: '应用不存在', line: path[1] }), empty('没有这个应用', '换个 appId 或回应用管理')]
        : notGathered('应用 360')(reply, again),
  });
}

function shown(view: CenterApp, { query }: Address): TemplateResult {
  const { app, states, deploy } = view;
  // Encoded for use in links only; the crumb shows the id as it is.
  const id = encodeURIComponent(app.appId);
  // `||` also catches an empty `?tab=`, which `??` would let through to the audit tab.
  const tab = query.get('tab') || 'overview';
  return html`
    ${head({
      crumb: [{ label: '应用管理', href: '#/apps' }, app.appId],
      title: html`${app.name || app.appId} ${appBadge(states.app.state)}`,
      line: app.description || '（没有简介）',
      mode: '只读',
      tools: away('去市场控制台操作', `/market/console/#/apps/${id}`),
    })}
    ${deploy.state === 'unknown' ? unreachable() : nothing}
    ${strip(view)}
    ${tabLinks(`#/apps/${id}`, TABS, tab)}
    ${bodyOf(tab, view)}`;
}

function bodyOf(tab: string, view: CenterApp): unknown {
  switch (tab) {
    case 'overview':
      return overviewTab(view);
    case 'versions':
      return versionsTab(view);
    case 'deploy':
      return deployTab(view);
    case 'review':
      return reviewTab(view);
    case 'listing':
      return listingTab(view);
    case 'grants':
      return grantsTab();
    // Takes `audit` and also any name that isn't known: `?tab=foo` shows the audit, while no `tab`
    // at all shows the overview.
    default:
      return auditTab(view);
  }
}

function strip(view: CenterApp): TemplateResult {
  const { app, deploy, listing, versions } = view;
  // Takes the first version for the newest, so it relies on the order in the reply. With no
  // versions it is undefined, hence the `?.` below.
  const [newest] = versions;
  // Compares with `false` because a missing answer isn't a no: only a known mismatch is reported.
  // With version 1.2.0 running and a newer one there, ` · 运行 1.2.0（非最新）` is added.
  const drift = deploy.matchedVersion && deploy.isLatest === false ? ` · 运行 ${deploy.matchedVersion}（非最新）` : '';
  return stateStrip(view, {
    version:
      app.type === 'external'
        ? '外链应用无制品'
        : `${fileSize(newest?.size)} · sha ${orDash(newest?.sha256?.slice(0, 8))}`,
    deploy: placesText(deploy) + drift,
    listing: `可见 ${orDash(listing.currentVersion)} · 信息完整度 ${listing.completeness.percent}%`,
  });
}

/**
 * Environments in the reply are listed even when the service can't be reached, with a hint beside
 * the title. Only an empty list needs the distinction between "not known" and "none", since an
 * unreachable service says nothing about whether the app is deployed.
 */
function overviewTab({ app, blockers, deploy, review }: CenterApp): TemplateResult {
  const { latest, pending } = review;
  return html`
    ${blockerBanner(blockers)}
    ${card({
      title: '环境（部署事实来自环境服务）',
      hint: deploy.state === 'unknown' ? '环境不可达' : nothing,
      content: deploy.envs.length
        ? html`<ul class="lines">${deploy.envs.map((env) => environmentLine(env, '与最新版本一致', envTypeBadge(env.envType)))}</ul>`
        : deploy.state === 'unknown'
          ? empty('环境数据不可用', '环境服务恢复后重试')
          : empty('没有环境', '该应用还没有部署到任何环境'),
    })}
    ${card({
      title: '审核结论',
      content: latest
        ? html`
          <p>${verdictOf(latest.action)} · ${latest.by}</p>
          <p class="hint">${dayAndTime(latest.at)} · 证据 ${latest.checksPassed} 通过 / ${latest.checksFailed} 未过</p>
          ${latest.comment ? html`<p>${cutPoints(latest.comment, 80)}</p>` : nothing}
          <p><a href="#/apps/${encodeURIComponent(app.appId)}?tab=review">证据</a></p>`
        : empty('还没有审核结论', pending ? '当前有版本在审核中' : '送审后才有结论'),
    })}`;
}

/**
 * Whatever isn't `approve` reads as a rejection, so a new kind of action would need a word of its
 * own here.
 */
export const verdictOf = (action: string) => (action === 'approve' ? '通过' : '驳回');

function versionsTab({ versions }: CenterApp): TemplateResult {
  if (!versions.length) return empty('还没有版本', '先在客户端纳管或上传 .vapp');
  // The cells follow the order of the eight headings below; a column added to one must be added to
  // the other. Missing counts are shown as 0.
  const rows = versions.map((row) => [
    `v${row.version}`,
    versionBadge(row.state),
    row.legacyStatus,
    fileSize(row.size),
    html`<code>${orDash(row.sha256?.slice(0, 10))}</code>`,
    dayAndTime(row.uploadedAt),
    row.downloads ?? 0,
    row.reviewCount ?? 0,
  ]);
  return html`
    ${rowsTable('版本', ['版本', '版本状态', '旧状态', '大小', 'sha256', '上传', '下载', '审核记录'], rows)}
    <p class="hint">旧字段 status 不改语义，这里是只读投影；已通过 ≠ 已上架。</p>`;
}

function reviewTab({ app, states, review: { latest, pending, gates } }: CenterApp): TemplateResult {
  // Without a version the link still names the app and ends in a bare `@`.
  const version = states.version.version ?? '';
  const open = `${encodeURIComponent(app.appId)}@${encodeURIComponent(version)}`;
  return card({
    title: '当前审核',
    content: html`
      ${
        latest
          ? html`
            <p>结论：${verdictOf(latest.action)} · ${latest.by} · ${dayAndTime(latest.at)}</p>
            <p>${latest.comment || '（无意见）'}</p>`
          : empty('还没有审核结论', pending ? '有版本在审核中' : nothing)
      }
      ${gates.length ? gateTable(gates) : nothing}
      <p class="hint">审核详情在审核中心；审核员/管理员可直接通过或驳回。 <a href="#/reviews?open=${open}">去审核中心</a></p>`,
  });
}
