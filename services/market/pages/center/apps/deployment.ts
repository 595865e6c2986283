/*
 * Builds the deployment tab of an app's page from the `deploy` and `listing` blocks of one
 * `CenterApp`. Banners for an unknown or outdated deployment come first, then the facts, the
 * environments by type if the data is grouped, and a table of them. An empty list alone does not
 * say why it is empty, so `state` decides whether the reader is told that the data is out of reach
 * or that there are no environments.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { CenterApp } from '#contracts/market-center-views';
import { facts, orDash, twoLines } from '#kit';
import { card } from '../../shared/blocks.ts';
import { away, banner, empty, rowsTable } from '../parts.ts';
import { deployBadge, envTypeText, secondTime, yesNo } from '../words.ts';
import { environmentLink, groupsCard } from './environments.ts';
import { hasDrifted } from './states.ts';

/** Where an app runs, and whether that is its newest version. */
export function deployTab({ states, deploy, listing }: CenterApp): TemplateResult {
  const { state, matchedVersion, isLatest, stale, asOf, reason } = deploy;
  // A listing may come without a gate; the empty object then leaves both names undefined, which
  // the next line relies on.
  const { ok, reason: gateReason } = listing.prodGate ?? {};
  // Compared with undefined, not tested for truth, because a gate that says false has to be shown:
  // false with the reason `no_prod_env` reads "false / no_prod_env", and a missing gate reads "—".
  const gate = ok === undefined ? '—' : `${ok}${gateReason ? ` / ${gateReason}` : ''}`;
  // Made on each render, but shown only if `hasDrifted` holds.
  const drift = `有环境在跑这个应用，但跑的是 ${matchedVersion ?? '未知版本'}，不是最新版本 ${states.version.version}。这是"版本漂移"，不是未部署。`;
  return html`
    ${
      state === 'unknown'
        ? banner('info', '部署状态未知：环境服务不可达。这不等于未部署，恢复后刷新本页即可。')
        : nothing
    }
    ${hasDrifted(deploy) ? banner('info', drift) : nothing}
    ${card({
      title: '部署状态',
      hint: '部署事实唯一来源是 envsvc',
      tools: away('去环境台操作', '/env/console/', 'button small'),
      content: html`
        <p>${deployBadge(state)}</p>
        ${facts([
          ['运行版本', matchedVersion],
          ['是否最新', yesNo(isLatest)],
          ['生产门控', gate],
          ['stale', String(stale)],
          ['asOf', secondTime(asOf)],
          ...(reason ? [['原因', reason] as const] : []),
        ])}`,
    })}
    ${deploy.byType ? groupsCard(deploy, 'env_type_unclassified / no_prod_env / prod_not_deployed 是真实门控') : nothing}
    ${card({ title: '环境明细', content: places(deploy) })}
    ${card({
      title: '发布流水线',
      hint: '阶段 3 在应用 360 内直接发起发布',
      content: empty(
        '本单只读',
        html`发布步骤（预检→快照→部署→健康检查→自动回滚）在环境详情页查看：<a href="#/env">环境总览</a>`,
      ),
    })}`;
}

function places({ state, envs }: CenterApp['deploy']): TemplateResult {
  if (!envs.length) {
    return state === 'unknown'
      ? empty('环境数据不可用', '环境服务恢复后重试')
      : empty('没有环境', '先在环境台创建环境并发布');
  }
  // Seven cells in the order of the seven headings below; the last heading is blank because its
  // column holds just the link.
  const rows = envs.map((env) => [
    twoLines(env.name, env.envId),
    env.status,
    orDash(env.appVersion),
    env.versionMatch === 'exact' ? '一致' : '不同',
    orDash(env.port),
    envTypeText(env.envType),
    environmentLink(env.envId, '详情'),
  ]);
  return rowsTable('环境明细', ['环境', '状态', '版本', '版本匹配', '端口', '类型', ''], rows);
}
