/*
 * Shows all apps in a table under a bar of filters, with the address as the place where the
 * filters are kept. Submitting the bar does not ask for data itself: it goes to a new `#/apps?…`
 * address, from which `from` reads the filters again and names the request. `chosen` is shared
 * between `from`, which replaces it, and the bar, which changes it in place while somebody types
 * or picks.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { CenterAppRow } from '#contracts/market-center';
import { STATE_LABELS } from '#contracts/market-center';
import { type CenterApps, centerApps } from '#contracts/market-center-views';
import { type Address, dataTable, goTo, orDash, twoLines } from '#kit';
import { dayOverTime, picker } from '../../shared/blocks.ts';
import { empty, head, unreachable } from '../parts.ts';
import { notGathered, type Screen, screen } from '../screen.ts';
import { appBadge, deployBadge, listingBadge, versionBadge } from '../words.ts';

/**
 * These names serve both as keys of the address's query and as keys of `chosen`, so reading and
 * writing the address stay in step as long as both walk this list.
 */
const FILTERS = ['q', 'type', 'version', 'listing'] as const;
type Filters = CenterApps['filters'];

/**
 * Pairs of value and label, as `picker` takes them. `filterBar` adds the choice for all and the
 * one for external apps.
 */
const TYPES = ['web', 'cs', 'harmony', 'android'].map((type) => [type, type] as const);
const VERSIONS = (['uploaded', 'in_review', 'approved', 'rejected'] as const).map(
  (state) => [state, `版本：${STATE_LABELS.version[state]}`] as const,
);
const LISTINGS = (['listed', 'unlisted'] as const).map(
  (state) => [state, `市场：${STATE_LABELS.listing[state]}`] as const,
);

/** All apps. The market filters them; the address says by what. */
export function appList(): Screen {
  /** What is set above the list, and looked for once somebody says so. */
  let chosen: Filters = { q: '', type: '', version: '', listing: '' };
  // Made once for each call of `appList`, outside `shown`, so that a redraw puts the same element
  // back and does not build a new table.
  const table = dataTable<CenterAppRow>({
    label: '应用',
    key: ({ appId }) => appId,
    open: {
      label: ({ name, appId }) => name || appId,
      run: ({ appId }) => goTo(`#/apps/${encodeURIComponent(appId)}`),
    },
    columns: [
      {
        title: '应用',
        class: 'long',
        // Falls back on the id just as the cell does, so an app without a name has the same text
        // in both.
        value: ({ name, appId }) => name || appId,
        cell: ({ name, appId }) => twoLines(name || appId, appId),
      },
      { title: '类型', cell: ({ typeLabel, type }) => typeLabel || type },
      { title: '应用状态', cell: ({ states }) => appBadge(states.app.state) },
      { title: '版本', cell: ({ states }) => versionBadge(states.version.state, states.version.version) },
      { title: '部署', cell: deployment },
      {
        title: '市场',
        cell: ({ states }) =>
          twoLines(listingBadge(states.listing.state), `可见 ${orDash(states.listing.currentVersion)}`),
      },
      { title: '负责人', class: 'slim', cell: ({ owner }) => owner.name || owner.email || '平台代传' },
      { title: '更新', value: ({ updatedAt }) => updatedAt, cell: ({ updatedAt }) => dayOverTime(updatedAt) },
    ],
    empty: () => empty('没有匹配的应用', '换个筛选条件试试'),
  });

  return screen({
    from({ query }: Address) {
      // A name that the address lacks becomes '', so `?type=web` sets the type and clears the
      // other three, and a plain `#/apps` clears all four.
      chosen = Object.fromEntries(FILTERS.map((name) => [name, query.get(name) ?? ''])) as Filters;
      // The request gets a copy, because the bar goes on changing `chosen` in place after the
      // request is made.
      return [centerApps, {}, { ...chosen }];
    },
    took: ({ apps }) => table.show(apps),
    shown: ({ count, env }) => html`
      ${head({ title: '应用管理', line: `共 ${count} 个应用 · 四类状态分列，互不合并`, mode: '只读' })}
      ${env.stale ? unreachable() : nothing}
      ${filterBar(chosen)}
      ${table.element}`,
    failed: notGathered('应用管理'),
  });
}

/**
 * A const is not ready before its line has run. `appList` may name it further up because it reads
 * it when called, so it must not be called while this module is still loading.
 */
const deployment = ({ states: { deploy } }: CenterAppRow) =>
  twoLines(deployBadge(deploy.state), deploy.state === 'unknown' ? '环境不可达' : `${deploy.envs.length} 个环境`);

function filterBar(chosen: Filters): TemplateResult {
  // Writes into the shared object without a redraw or a request; nothing is looked for until the
  // form is submitted.
  const choose = (name: keyof Filters) => (value: string) => {
    chosen[name] = value;
  };
  const look = (event: Event) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Blank filters are left out and the rest trimmed: q " pump " with type "web" gives
    // `#/apps?q=pump&type=web`. If none is left, the address has no question mark either.
    // `URLSearchParams` does the encoding.
    const named = FILTERS.flatMap((name) => (chosen[name].trim() ? [[name, chosen[name].trim()]] : []));
    goTo(`#/apps${named.length ? `?${new URLSearchParams(named)}` : ''}`);
  };
  return html`
    <form class="filters" role="search" @submit=${look}>
      <input type="search" placeholder="搜索 appId / 名称" aria-label="搜索 appId / 名称" autocomplete="off"
        .value=${chosen.q} @input=${({ target }: Event) => choose('q')((target as HTMLInputElement).value)}>
      ${picker('类型', [['', '类型：全部'], ...TYPES, ['external', '外链应用']], chosen.type, choose('type'))}
      ${picker('版本', [['', '版本：全部'], ...VERSIONS], chosen.version, choose('version'))}
      ${picker('市场', [['', '市场：全部'], ...LISTINGS], chosen.listing, choose('listing'))}
      <button class="primary">筛选</button>
      <span class="hint">后端筛选（C2 支持 q/type/version/listing）</span>
    </form>`;
}
