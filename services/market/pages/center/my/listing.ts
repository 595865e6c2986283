/*
 * Draws the market information of one app, read only, from the `listing` part of its view. Whether
 * the listing counts as incomplete is decided once by `isIncomplete`, and that one answer controls
 * both the warning on top and the tag beside the state, so the two can't disagree.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { MyApp } from '#contracts/market-center-views';
import { facts, statusTag } from '#kit';
import { card } from '../../shared/blocks.ts';
import { categoryAndTags, isIncomplete, missingText } from '../apps/listing.ts';
import { banner } from '../parts.ts';
import { listingBadge } from '../words.ts';

export function listingTab({ listing }: MyApp): TemplateResult {
  const { state, currentVersion, completeness, changelog, autoFollow } = listing;
  const { percent, missing } = completeness;
  const incomplete = isIncomplete(listing);
  const warning = `已上架，但市场信息只有 ${percent}%（缺 ${missingText(listing)}）：按新规则属不合规上架，需管理员补全。`;
  // Only an explicit `false` reads as switched off; a missing value reads 已开启.
  const following = autoFollow.enabled === false ? '已关闭' : '已开启';
  // The missing parts are added in brackets only if there are some: 80 with two missing gives
  // `80%（缺 a、b）`, and 100 with none gives `100%`.
  return html`
    ${incomplete ? banner('warn', warning) : nothing}
    ${card({
      title: '市场信息（只读）',
      hint: '只读',
      content: html`
        ${facts([
          ['市场状态', html`${listingBadge(state)} ${incomplete ? statusTag('warn', '不合规上架') : nothing}`],
          ['可见版本', currentVersion],
          ['分类 / 标签', categoryAndTags(listing)],
          ['信息完整度', `${percent}%${missing.length ? `（缺 ${missing.join('、')}）` : ''}`],
          ['更新说明', changelog],
          ['自动跟随', `${following} · reason=${autoFollow.reason} · 目标=${autoFollow.targetVersion ?? '—'}`],
        ])}
        <p class="hint">市场文案修改在管理员后台，阶段 4 开放开发者申请。</p>`,
    })}`;
}
