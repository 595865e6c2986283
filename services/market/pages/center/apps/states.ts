import { html, type TemplateResult } from 'lit';
import type { DeployBlock } from '#contracts/market-center';
import type { CenterApp, MyApp } from '#contracts/market-center-views';
import { appBadge, deployBadge, envTypeText, listingBadge, versionBadge } from '../words.ts';

type Lines = Record<'version' | 'deploy' | 'listing', string>;

/** Where an app stands in each of its four ways, with a line about each. */
export function stateStrip({ app, states, deploy, listing }: CenterApp | MyApp, lines: Lines): TemplateResult {
  const { state, version } = states.version;
  return html`
    <div class="state-strip">
      ${cell('应用', appBadge(states.app.state), `${app.typeLabel} · ${app.categoryName || '其他'}`)}
      ${cell('版本', versionBadge(state, version), lines.version)}
      ${cell('部署', deployBadge(deploy.state), lines.deploy)}
      ${cell('市场', listingBadge(listing.state), lines.listing)}
    </div>`;
}

const cell = (kind: string, badge: TemplateResult, line: string) =>
  html`<section class="card" aria-label=${kind}><p>${badge}</p><p class="hint">${line}</p></section>`;

/** In how many environments an app is, and of which kinds. */
export function placesText({ state, envs }: Pick<DeployBlock, 'state' | 'envs'>): string {
  if (state === 'unknown') return '环境不可达（不猜）';
  if (state === 'not_applicable') return '外链应用不部署';
  const types = [...new Set(envs.map(({ envType }) => envTypeText(envType)))].join('、');
  if (!types) return '0 个环境';
  return `${envs.length} 个环境 · 类型${types === envTypeText(null) ? types : ` ${types}`}`;
}

/** Some version of the app runs, but not the newest. */
export const hasDrifted = ({ state, isLatest }: Pick<DeployBlock, 'state' | 'isLatest'>) =>
  state === 'deployed' && isLatest === false;
