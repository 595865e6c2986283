/*
 * Draws the assets tab from `state`: a count, a strip of warnings, then either groups of cards or
 * one card that says why there are none. Rows come from two sources, the assets held for each app
 * and the user's own requests, and are merged and grouped anew at each draw. Nothing is loaded
 * here; the only state changed is `assetExpanded`, which remembers the open groups across redraws.
 * Reads that failed count as unconfirmed and are kept apart from a true lack of grants throughout.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import { facts, pageState, statusTag } from '#kit';
import { NO_DATA_SERVICE, NO_MARKET, notSetUp, toSettings } from '../../cards/not-set-up.ts';
import { redrawParts } from '../../client/index.ts';
import { toCatalog, toForm } from '../links.ts';
import { MOST_APPS } from '../loading/refresh.ts';
import { requestLogin } from '../navigation.ts';
import type { AssetRow } from '../records.ts';
import { appWarnings, state } from '../state.ts';
import { exampleOf } from './example.ts';
import { type AssetGroup, assetGroups, groupStatusText } from './groups.ts';
import { ASSET_STATUS, rowExpiry, rowLastUsed, rowScope, rowSource, rowTitle, userAssets } from './rows.ts';

const ASSET_GROUP_PREVIEW = 3;

export function assetsTab(): TemplateResult {
  const rows = [...[...state.appData.values()].flatMap(({ assets }) => assets), ...userAssets(state.userRequests)];
  // With no rows, a warning or a user error turns the text from "none" into "can't be confirmed".
  const count = rows.length ? `共 ${rows.length} 项` : isUnconfirmed() ? '暂时无法确认' : '暂无授权';
  const { length } = state.apps;
  // The loader asks about at most MOST_APPS apps, so with 14 apps the hint says that 10 of 14 were
  // looked at.
  const isPart = length > MOST_APPS;
  return html`
    <p class="row above">
      <b role="status">${state.loadingAssets ? '正在读取…' : count}</b>
      <span class="hint">来源：你本人的数据授权 + 应用数据 KEY；「最近调用」来自调用审计。${isPart ? `应用较多，只查看了 ${length} 个中的 ${MOST_APPS} 个。` : ''}</span>
    </p>
    ${warningStrip()}
    ${
      rows.length
        ? repeat(assetGroups(rows), ({ code }) => code, groupOf)
        : html`<section class="card">${insteadOfAssets()}</section>`
    }
    <p class="row below">${toCatalog()}${toForm()}</p>
  `;
}

/** Whoever finds nothing here would otherwise ask for data that they have. */
const isUnconfirmed = () => appWarnings().length > 0 || state.userError !== '';

function warningStrip(): TemplateResult | typeof nothing {
  const texts = appWarnings().map(({ message }) => message);
  if (!texts.length) return nothing;
  // The number is the total, not the remainder: five warnings show three texts and then a count of
  // 5.
  const more = texts.length > 3 ? ` 等 ${texts.length} 条。` : '';
  return html`<p class="notice warn">部分应用的数据授权暂时无法确认：${texts.slice(0, 3).join(' ')}${more}</p>`;
}

function groupOf(group: AssetGroup): TemplateResult {
  const { code, name, rows } = group;
  const isOpen = state.assetExpanded.has(code);
  // Five rows leave 2 hidden and bring the button; three or fewer give zero or less, and no
  // button.
  const hidden = rows.length - ASSET_GROUP_PREVIEW;
  const toggle = () => {
    // Set.delete returns true when the code was there, so an open group closes in that one call
    // and a closed one is added.
    if (!state.assetExpanded.delete(code)) state.assetExpanded.add(code);
    redrawParts();
  };
  return html`
    <section>
      <header class="row">
        <h2>${name}</h2><span class="muted">${code}</span>
        <span class="hint grow">共 ${rows.length} 项 · ${groupStatusText(group)}</span>
        ${
          hidden > 0
            ? html`<button type="button" class="small quiet" aria-expanded=${isOpen} @click=${toggle}>${isOpen ? '收起 ▴' : `展开更多（${hidden}）▾`}</button>`
            : nothing
        }
      </header>
      <div class="assets">
        ${repeat(isOpen ? rows : rows.slice(0, ASSET_GROUP_PREVIEW), ({ id }) => id, assetCard)}
      </div>
    </section>`;
}

function assetCard(row: AssetRow): TemplateResult {
  // A status outside the table still gets a card, with its raw value as the tag, or 未知 when it is
  // empty.
  const { text, tone } = ASSET_STATUS[row.status] ?? { text: row.status || '未知', tone: 'plain' };
  return html`
    <article class="card">
      <header class="row"><h3 class="grow">${rowTitle(row)}</h3>${statusTag(tone, text)}</header>
      ${facts([
        ['数据类别', rowTitle(row)],
        ['范围', rowScope(row)],
        ['期限', rowExpiry(row)],
        ['来源', rowSource(row)],
        ['最近调用', rowLastUsed(row)],
      ])}
      ${exampleOf(row)}
    </article>`;
}

/**
 * The order of the cases matters. Loading comes first, as nothing is settled yet; then the
 * account, then the data service, then failed reads. Only when all of these are ruled out may the
 * last text say that there are no grants.
 */
function insteadOfAssets(): TemplateResult {
  const { known, loggedIn } = state.account;
  if (state.loadingAssets) {
    return pageState({ state: 'loading', text: '正在读取授权…', more: '正在汇总你本人与应用的数据授权。' });
  }
  const signIn = html`<button type="button" class="primary" @click=${requestLogin}>去登录</button>`;
  if (known && !loggedIn) {
    const { market } = state.missing;
    const more = market ? NO_MARKET : '未登录时也可以先浏览可申请资产；登录后这里会列出你本人和应用已取得的数据范围。';
    return html`${pageState({ state: 'empty', text: '登录后才能看到你的数据授权', more })}
      <p class="actions">${market ? toSettings() : signIn}${toForm()}</p>`;
  }
  // With the account unknown, `loggedIn` is false as well but proves nothing, so this text speaks
  // of the gateway and not of a missing login.
  if (!known) {
    const more =
      '本机网关不可达，因此无法确认你有哪些数据授权（这不代表没有授权）。请确认客户端本机服务已启动后点「刷新」。';
    return html`${pageState({ state: 'failed', text: '暂时读不到授权状态', more })}<p class="actions">${signIn}${toForm()}</p>`;
  }
  if (state.missing.data) return notSetUp(NO_DATA_SERVICE);
  if (isUnconfirmed()) {
    const more = '你本人或应用的数据授权还没有确认，这不代表没有授权。请稍后点「刷新」。';
    return pageState({ state: 'failed', text: '暂时读不到授权状态', more });
  }
  const more = '你本人或应用还没有通过的数据范围。去「申请」勾选数据资产并提交，管理员批准后这里就会出现。';
  return html`${pageState({ state: 'empty', text: '还没有可用的数据授权', more })}<p class="actions">${toForm()}${toCatalog()}</p>`;
}
