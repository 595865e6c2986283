/*
 * Draws the deployment tab of one app from the `deploy` part of its view, without any request or
 * state of its own. Up to two notices come first, for an unknown state and for drift, then the
 * grouped card when there is something to group, then one row per environment.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { MyApp } from '#contracts/market-center-views';
import { orDash } from '#kit';
import { card } from '../../shared/blocks.ts';
import { textOf } from '../../shared/labels.ts';
import { environmentLink, groupsCard } from '../apps/environments.ts';
import { hasDrifted } from '../apps/states.ts';
import { banner, empty, rowsTable } from '../parts.ts';
import { RUN_LABEL } from '../words.ts';

export function deployTab({ states, deploy }: MyApp): TemplateResult {
  const { state, matchedVersion, envs } = deploy;
  // Built on every drawing but shown only when `hasDrifted` says so. A null `matchedVersion` reads
  // 未知版本.
  const drift = `环境在跑 ${matchedVersion ?? '未知版本'}，不是最新版本 ${states.version.version}（版本漂移，不是未部署）`;
  // The cells follow the order of the column titles below. Anything but `exact` reads 不同, a
  // missing match included.
  const rows = envs.map((env) => [
    env.name,
    textOf(RUN_LABEL, env.status),
    orDash(env.appVersion),
    env.versionMatch === 'exact' ? '与最新一致' : '不同',
    orDash(env.port),
    environmentLink(env.envId, '看环境（只读）'),
  ]);
  return html`
    ${state === 'unknown' ? banner('info', '部署状态未知：环境服务不可达，这不是未部署。') : nothing}
    ${hasDrifted(deploy) ? banner('info', drift) : nothing}
    ${deploy.byType && envs.length ? groupsCard(deploy) : nothing}
    ${card({
      title: '部署（只读）',
      hint: '部署事实唯一来源是 envsvc',
      content: html`
        ${
          rows.length
            ? rowsTable('部署', ['环境', '状态', '运行版本', '版本匹配', '端口', ''], rows)
            : state === 'unknown'
              ? empty('环境数据不可用', '环境服务恢复后重试')
              : empty('没有环境', '该应用还没有部署')
        }
        <p class="hint">本页只读；发布 / 回滚 / 重启请回 <a href="/env/console/">环境台</a>（阶段 3 收进应用中心）。</p>`,
    })}`;
}
