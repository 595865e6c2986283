/*
 * Builds the market tab of an app's page and holds the wording about its listing that other pages
 * can share. A blocked listing has two possible causes, too little information or an unmet
 * production gate, and `isIncomplete` tells them apart for both the banner and the badge, so the
 * two agree. All of it is worked out from the `listing` block; nothing is asked for or changed
 * here.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { CenterApp, MyApp } from '#contracts/market-center-views';
import { facts, orDash, statusTag } from '#kit';
import { card } from '../../shared/blocks.ts';
import { tagChip } from '../../shared/pills.ts';
import { banner } from '../parts.ts';
import { listingBadge, secondTime } from '../words.ts';

/**
 * The block as either view has it, so the helpers below can read only what both kinds share.
 */
type Listing = (CenterApp | MyApp)['listing'];

/** It is listed, though people are told too little of it. */
export const isIncomplete = ({ state, completeness }: Listing) =>
  state === 'listed' && (completeness.percent ?? 0) < 100;

/**
 * Joining an empty list gives '', and the fallback then keeps the sentence around it whole.
 */
export const missingText = ({ completeness: { missing } }: Listing) => missing.join('、') || '若干项';

export const categoryAndTags = ({ category, tags }: Listing) =>
  html`${category?.name || '其他'} · ${tags.length ? tags.map(tagChip) : '—'}`;

export function listingTab({ listing }: CenterApp): TemplateResult {
  const { completeness } = listing;
  return html`
    ${listing.gateState === 'blocked' ? banner('warn', whyBlocked(listing)) : nothing}
    ${card({
      title: '市场条目',
      hint: '只读',
      content: html`
        ${facts([
          ['市场状态', html`${listingBadge(listing.state)} ${blockedBadge(listing)}`],
          ['可见版本', listing.currentVersion],
          ['可见范围', `${listing.visibility || 'all'}（阶段 4 细化）`],
          ['分类 / 标签', categoryAndTags(listing)],
          ['推荐位', listing.featured ? '已推荐' : '未推荐'],
          ['更新说明', listing.changelog],
          ['自动跟随', followText(listing)],
        ])}
        <p class="hint">上次校准：${secondTime(listing.autoFollow.lastSyncAt)}；“approved + prod 已部署 + 信息完整”后自动切换，无需手动点。</p>`,
    })}
    ${card({
      title: '信息完整度',
      hint: completeness.missing.length ? `缺 ${completeness.missing.join('、')}` : '完整',
      content: html`
        <p><b>${orDash(completeness.percent)}%</b></p>
        <ul class="chips">${completeness.checks.map(({ code, ok }) => html`<li>${statusTag(ok ? 'ok' : 'plain', `${ok ? '✓' : '○'} ${code}`)}</li>`)}</ul>`,
    })}`;
}

/**
 * Expects a blocked listing; the caller checks that. Incompleteness is tested first: a listed app
 * at 80% gets the text about missing information even if the gate has a reason too, while one at
 * 100%, or one that is not listed, gets the text about the gate.
 */
function whyBlocked(listing: Listing): unknown {
  if (isIncomplete(listing)) {
    const { percent } = listing.completeness;
    return html`已上架，但市场信息只有 ${percent}%（缺 ${missingText(listing)}）。按新规则「信息不完整不得上架」，这里标记为 <b>不合规上架</b>，需补全后才能保持合规。`;
  }
  return `市场可见版本为 v${listing.currentVersion ?? '—'}，但生产门控未满足（${listing.gateReason ?? 'unknown'}）。自动跟随不会切换，直到「approved + prod 已部署 + 信息完整」同时成立。`;
}

function blockedBadge(listing: Listing): unknown {
  if (listing.gateState !== 'blocked') return nothing;
  return statusTag('warn', isIncomplete(listing) ? '不合规上架' : '生产门控未满足');
}

/**
 * The two flags treat a missing value differently: only an explicit false counts as switched off,
 * whereas anything but a truthy `eligible` counts as still waiting. With both missing the text
 * begins "已开启 · 待满足".
 */
function followText({ autoFollow: { enabled, eligible, reason, targetVersion } }: Listing): string {
  const state = `${enabled === false ? '已关闭' : '已开启'} · ${eligible ? '可跟随' : '待满足'}`;
  return `${state} · reason=${reason} · 目标=${targetVersion ?? '—'}`;
}
