/*
 * Draws the picker in the application form: a search, the assets by system with a box each, and
 * the chosen ones as chips. Boxes and chips both go through `select`, which changes the one
 * selection and asks for a redraw, so they can't drift apart. Chosen assets come from the whole
 * offer, not from the search result, and stay chosen while the search hides them. When no option
 * is left, `insteadOfOptions` tells why.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { guard } from 'lit/directives/guard.js';
import { live } from 'lit/directives/live.js';
import { repeat } from 'lit/directives/repeat.js';
import { pageState, statusTag } from '#kit';
import { missingReadings } from '../../cards/data-words.ts';
import { toCatalog } from '../links.ts';
import { deviceTypeNameOf } from '../names.ts';
import { state } from '../state.ts';
import { type CatalogAsset, filteredCatalogAssets, isWriteAsset } from './assets.ts';
import { applyForm, edit, mustWrite, offeredAssets, openedAssets, select, selectedAssets } from './form-state.ts';

/** Everything that can be asked for, by system. */
export function picker(): TemplateResult {
  const all = offeredAssets();
  const { pickFilter, selected } = applyForm;
  const chosen = selectedAssets();
  // An opened asset holds several domains, a chosen one just one. Splitting them by domain gives
  // both the same shape, so that `missingReadings` can judge what the app has and what it asks for
  // together.
  const opened = openedAssets().flatMap(({ domains, ...asset }) =>
    domains.map((domain) => ({ ...asset, domain, access: 'read' as const })),
  );
  const gap = chosen.length
    ? missingReadings([...opened, ...chosen], (one) => deviceTypeNameOf(one.system, one.deviceType))
    : '';
  // There can be thousands, which nothing that is typed elsewhere in the form changes.
  const shownBy = [all, state.catalogError, pickFilter, [...selected].join()];
  // `guard` calls this only when an entry of `shownBy` has changed. The selection is one Set that
  // is changed in place and would look the same each time, which is why its ids are joined into a
  // text there. Whatever else the options come to depend on has to be added to that list.
  const options = () => {
    const found = filteredCatalogAssets(all, pickFilter);
    // The groups keep the order of the catalogue, and each is handed on as a pair of system and
    // assets, as `systemOptions` takes it.
    const systems = Map.groupBy(found, ({ system }) => system);
    return found.length ? repeat(systems, ([system]) => system, systemOptions) : insteadOfOptions(all.length);
  };
  return html`
    <div class="picker">
      <div class="row">
        <input type="search" placeholder="搜索系统 / 设备类型 / 数据域" aria-label="搜索可申请资产" autocomplete="off" spellcheck="false"
          .value=${live(applyForm.pickFilter)} @keydown=${stay} @input=${({ target }: Event) => edit({ pickFilter: (target as HTMLInputElement).value })}>
        <span class="hint" role="status">已选 ${chosen.length} 项${mustWrite() ? '（含写权限）' : ''}</span>
      </div>
      <div class="options">
        ${guard(shownBy, options)}
      </div>
    </div>
    ${chosen.length ? html`<ul class="chosen">${chosen.map(chip)}</ul>` : nothing}
    ${gap ? html`<p class="notice warn" role="status">${gap}</p>` : nothing}
  `;
}

/** Enter in the search would send the form. */
function stay(event: KeyboardEvent): void {
  if (event.key === 'Enter') event.preventDefault();
}

/**
 * A group has at least one asset, so the first can lend its system name. The number counts what
 * the search has left, not all that the system offers.
 */
function systemOptions([system, assets]: [string, CatalogAsset[]]): TemplateResult {
  return html`
    <fieldset>
      <legend>${assets[0]!.systemName} <span class="muted">${system} · ${assets.length} 项</span></legend>
      ${repeat(assets, ({ id }) => id, option)}
    </fieldset>`;
}

function option(asset: CatalogAsset): TemplateResult {
  const { id, domainName, deviceTypeName, domain } = asset;
  const writes = isWriteAsset(asset);
  return html`
    <label class=${writes ? 'writes' : ''}>
      <input type="checkbox" .checked=${live(applyForm.selected.has(id))} @change=${({ target }: Event) => select(id, (target as HTMLInputElement).checked)}>
      <span class="grow"><b>${domainName}</b> <span class="muted">${deviceTypeName} · ${domain}</span></span>
      ${writes ? statusTag('warn', '写') : html`<span class="tag">读</span>`}
    </label>`;
}

function chip({ id, systemName, deviceTypeName, domainName }: CatalogAsset): TemplateResult {
  // Inside the form a button without a type would submit it, so `type="button"` is needed for the
  // removal.
  return html`
    <li class="tag">${systemName} · ${deviceTypeName} · ${domainName}
      <button type="button" class="quiet" aria-label="移除 ${domainName}" @click=${() => select(id, false)}>×</button>
    </li>`;
}

/**
 * The order of the checks matters. `all` is the number before the search, so above zero only the
 * search can have emptied the list. After that a failed reading comes before one still under way,
 * and only a catalogue that was read without error may be called empty.
 */
function insteadOfOptions(all: number): TemplateResult {
  if (all) {
    return pageState({
      state: 'empty',
      text: '没有匹配的资产',
      more: `换个关键词试试，或清空搜索查看全部 ${all} 项。`,
      act: () => edit({ pickFilter: '' }),
      action: '清空搜索',
    });
  }
  if (state.catalogError) {
    const more = html`${state.catalogError} 这不代表没有可申请资产；可以稍后重试，或到数据目录查看接入状态。<br>${toCatalog()}`;
    return pageState({ state: 'failed', text: '数据目录暂时不可用', more });
  }
  if (!state.catalog) return pageState({ state: 'loading', text: '正在读取数据目录…' });
  const more = html`当前工程还没有已接入的子系统。请先在数据目录确认接入状态，接入完成后这里会自动出现可申请项。<br>${toCatalog()}`;
  return pageState({ state: 'empty', text: '数据目录里还没有可申请的资产', more });
}
