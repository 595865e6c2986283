import { html, nothing, type TemplateResult } from 'lit';
import type { DeployBlock, EnvRow } from '#contracts/market-center';
import { orDash } from '#kit';
import { card } from '../../shared/blocks.ts';
import { textOf } from '../../shared/labels.ts';
import { typeButton } from '../environments/dialogs.ts';
import { wayTo } from '../session.ts';
import { envTypeBadge, RUN_LABEL } from '../words.ts';

/** An environment in which an app is. `same` says that it has the newest version. */
export function environmentLine(env: EnvRow, same: string, more: unknown): TemplateResult {
  return html`
    <li>
      <span class="grow">${env.name} <code>${env.envId}</code></span>
      <span>状态 ${textOf(RUN_LABEL, env.status)}</span>
      <span>版本 ${orDash(env.appVersion)}</span>
      <span>${env.versionMatch === 'exact' ? same : '版本不同'}</span>
      ${more} ${environmentLink(env.envId)}
    </li>`;
}

export function environmentLink(envId: string, label = '看环境'): TemplateResult | typeof nothing {
  const way = wayTo({ label, href: `#/env/${encodeURIComponent(envId)}` });
  return way ? html`<a href=${way.href}>${way.label}</a>` : nothing;
}

const ORDER = ['prod', 'staging', 'test', 'dev', 'unclassified'] as const;

/** The environments of an app by what they are for. One that nobody has said it of can be given its type here. */
export function deployGroups({ byType }: DeployBlock): TemplateResult[] {
  return ORDER.filter((type) => byType[type]?.length).map(
    (type) => html`
      <h3 class="row">${envTypeBadge(type === 'unclassified' ? null : type)} <span class="hint">${byType[type].length} 个环境</span></h3>
      <ul class="lines">
        ${byType[type].map((env) =>
          environmentLine(env, '与最新一致', env.envType ? nothing : typeButton({ ...env, id: env.envId })),
        )}
      </ul>`,
  );
}

export const groupsCard = (deploy: DeployBlock, hint?: string) =>
  card({
    title: '按环境类型分组（prod 优先）',
    hint,
    content: deploy.envs.length ? deployGroups(deploy) : html`<p class="hint">还没有环境</p>`,
  });
