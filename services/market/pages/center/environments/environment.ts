/*
 * Shows one environment under four tabs, all drawn from a single `centerEnv` reply. The address
 * carries both the id, in its path, and the tab, in its query; `shown` draws the head and hands
 * the reply to the body that the tab names. The page itself can change just one thing, a type that
 * has no source yet; for other work it points to the console. `steps` and `durationOf` are shared
 * by the overview and the history, so a release reads alike in both.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { EnvRelease, ReleaseStep } from '#contracts/environment-releases';
import { type CenterEnv, centerEnv } from '#contracts/market-center-views';
import { type Address, dayAndTime, facts, orDash, statusTag } from '#kit';
import { whyNot } from '../../calls/market.ts';
import { card } from '../../shared/blocks.ts';
import { away, banner, empty, head, rowsTable, tabLinks } from '../parts.ts';
import { type Screen, screen, trouble } from '../screen.ts';
import { envTypeBadge } from '../words.ts';
import { typeButton } from './dialogs.ts';
import { sizeText } from './list.ts';

/**
 * The keys are the values of `tab` in the address, and `bodyOf` has to know each of them; overview
 * is its default.
 */
const TABS = { overview: '概览', history: '发布历史', snapshots: '快照', alerts: '告警' };
const CONSOLE = '/env/console/';
const toConsole = html`<a href=${CONSOLE}>环境台</a>`;

/** One environment with its history. */
export function oneEnvironment(): Screen {
  return screen({
    // In `#/env/abc` the path is "env" and "abc", so the id is the second part. The assertion
    // relies on this screen being opened only for addresses that have one.
    from: ({ path }) => [centerEnv, { envId: path[1]! }],
    shown,
    failed(reply, again) {
      // 502 and 503 are the statuses for a service behind the server that fails or is unavailable.
      // They get their own page, so that nobody takes an outage for a missing environment; any
      // other failure gets the general one, which is given `again`.
      if (reply.status !== 502 && reply.status !== 503) return trouble('环境详情', '读取失败', whyNot(reply), again);
      return [
        head({ title: '环境详情' }),
        banner('bad', reply.message || '环境不可达'),
        empty('环境数据不可用', html`这不是"环境不存在"。请检查环境服务，写操作回 ${toConsole}。`),
      ];
    },
  });
}

function shown(view: CenterEnv, { query }: Address): TemplateResult {
  const { env, stale } = view;
  // A missing or empty tab means the overview. An unknown one also gets that body, through the
  // default in `bodyOf`.
  const tab = query.get('tab') || 'overview';
  const app = `${env.appId || '未分配应用'} ${env.appVersion ?? ''}`;
  return html`
    ${head({
      crumb: [{ label: '环境总览', href: '#/env' }, env.envId],
      title: html`${env.name} ${
        env.status === 'running' ? statusTag('ok', '运行中') : statusTag('plain', '已停止')
      } ${envTypeBadge(env.envType)}`,
      line: `${sizeText(env)} · 端口 ${env.port ?? '—'} · ${app}`,
      mode: '只读',
      tools: away('去环境台操作', CONSOLE),
    })}
    ${stale ? banner('info', '部分数据不可达（stale）：发布历史或快照可能不完整。') : nothing}
    ${tabLinks(`#/env/${encodeURIComponent(env.envId)}`, TABS, tab)}
    ${bodyOf(tab, view)}`;
}

/**
 * Each body works on the reply already at hand, so none of them makes a request.
 */
function bodyOf(tab: string, view: CenterEnv): TemplateResult {
  switch (tab) {
    case 'history':
      return history(view.releases);
    case 'snapshots':
      return snapshots(view);
    case 'alerts':
      return alerts(view);
    default:
      return overview(view);
  }
}

/**
 * The first release is taken as the last one made, so the list has to come newest first; nothing
 * here sorts it. With no releases `last` is undefined, and the banner and the steps give way.
 */
function overview({ env, releases: [last] }: CenterEnv): TemplateResult {
  // A type with a known source shows it; without one the button to set the type stands here. The
  // button expects `id`, which this view calls `envId`, hence the added key.
  const source = env.envTypeSource ? `来源 ${env.envTypeSource}` : typeButton({ ...env, id: env.envId });
  // Null, not an empty link, when no app is assigned.
  const app = env.appId
    ? html`<a href="#/apps/${encodeURIComponent(env.appId)}">${env.appId}</a> ${env.appVersion}`
    : null;
  return html`
    ${last ? lastRelease(last, env.envId) : nothing}
    ${card({
      title: '发布流水线',
      hint: '预检 → 快照 → 部署 → 健康检查 → 失败自动回滚',
      content: last ? steps(last.steps) : empty('还没有发布', '这台环境没有发布记录'),
    })}
    ${card({
      title: '当前状态',
      hint: '部署事实的唯一来源',
      content: facts([
        ['环境', env.name],
        ['envId', env.envId],
        ['类型', html`${envTypeBadge(env.envType)} ${source}`],
        ['状态', env.status],
        ['规格', sizeText(env)],
        ['宿主', env.hostId],
        ['端口', env.port],
        ['应用', app],
      ]),
    })}
    ${card({
      title: '只读说明',
      content: empty('本页只读', html`启停 / 发布 / 回滚 / 快照请回 ${toConsole}（阶段 3 在本页内做发布单）。`),
    })}`;
}

/**
 * Success tells how long the release took, failure whether it was rolled back. The time is the sum
 * of the steps, with a missing one as 0: 1200, none and 300 make "1500ms".
 */
function lastRelease(release: EnvRelease, envId: string): TemplateResult {
  const { ok, rolledBack, at } = release;
  const what = `${release.appId}@${release.version}`;
  const text = ok
    ? `上次发布成功：${what} · ${dayAndTime(at)} · ${durationOf(release)}`
    : `上次发布失败${rolledBack ? '，已自动回滚' : ''}：${what}`;
  return banner(ok ? 'ok' : 'bad', html`${text} <a href="#/env/${encodeURIComponent(envId)}?tab=history">看历史</a>`);
}

/** A release notes how long each of its steps took. */
const durationOf = (release: EnvRelease) => `${release.steps.reduce((sum, { ms }) => sum + (ms || 0), 0)}ms`;

/**
 * Steps are numbered from 1 in the order given. A step's detail takes precedence over its error
 * and is shown as JSON; the error appears only where there is no detail.
 */
function steps(all: readonly ReleaseStep[]): TemplateResult {
  return html`
    <ol class="lines">
      ${all.map(
        ({ name, ok, ms, detail, error }, index) => html`
          <li class=${ok ? '' : 'fault'}>
            <span>${ok ? '✓' : '✗'} ${index + 1}. ${name}</span>
            <span class="grow hint">${detail ? html`<code>${JSON.stringify(detail)}</code>` : (error ?? nothing)}</span>
            <span class="hint whole">${ms}ms</span>
          </li>`,
      )}
    </ol>`;
}

/**
 * Every release starts unfolded, with the same list of steps as the overview shows for the latest.
 */
function history(releases: readonly EnvRelease[]): TemplateResult {
  return card({
    title: '发布历史',
    hint: '每次发布都留档，失败也算一次',
    content: releases.length
      ? releases.map(
          (release) => html`
            <details class="release" open>
              <summary>
                <code>${release.id}</code> ${dayAndTime(release.at)} <b>${release.appId}@${release.version}</b>
                ${statusTag(release.ok ? 'ok' : 'bad', `${release.ok ? '成功' : '失败'}${release.rolledBack ? ' · 已回滚' : ''}`)}
                ${durationOf(release)}
              </summary>
              ${steps(release.steps)}
            </details>`,
        )
      : empty('没有发布记录'),
  });
}

/**
 * A snapshot that does not name its kind is shown as "config".
 */
function snapshots({ snapshots: all }: CenterEnv): TemplateResult {
  const rows = all.map(({ id, at, appVersion, kind }) => [id, dayAndTime(at), orDash(appVersion), kind || 'config']);
  return card({
    title: '快照（回滚点）',
    hint: '回滚请回环境台',
    content: rows.length
      ? rowsTable('快照', ['快照', '时间', '版本', '类型'], rows)
      : empty('还没有快照', '发布时会自动打一个'),
  });
}

/**
 * Only an open alert stands out; any other status gets a plain tag with the status itself as its
 * text. All alerts are listed here, with no limit.
 */
function alerts({ alerts: all }: CenterEnv): TemplateResult {
  return card({
    title: '本环境告警',
    content: all.length
      ? html`
        <ul class="lines">
          ${all.map(
            ({ rule, message, status }) => html`
              <li><code>${rule}</code> <span class="grow">${message}</span> ${statusTag(status === 'open' ? 'warn' : 'plain', status)}</li>`,
          )}
        </ul>`
      : empty('没有告警'),
  });
}
