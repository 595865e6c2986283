import { html, type TemplateResult } from 'lit';
import { live } from 'lit/directives/live.js';
import type { AdminAppRow } from '#contracts/market-admin';
import { debounce } from '../../shared/texts.ts';
import { known } from '../known.ts';
import { picker } from '../parts.ts';

const NAMES = ['q', 'type', 'category', 'status', 'owner', 'sort'] as const;

/** What the list is narrowed down to; an empty text means any. The address holds it, so that a view can be shared. */
export type AppFilter = Record<(typeof NAMES)[number], string>;

export function filterIn(query: URLSearchParams): AppFilter {
  return Object.fromEntries(NAMES.map((name) => [name, query.get(name) ?? ''])) as AppFilter;
}

/** `?q=pump&status=review`, for the market and for the address; empty when nothing is asked for. */
export function appFilterQuery(filter: Partial<AppFilter>, more: Record<string, string> = {}): string {
  const wanted = { ...Object.fromEntries(NAMES.map((name) => [name, filter[name]?.trim() ?? ''])), ...more };
  const query = new URLSearchParams(Object.entries(wanted).filter(([, value]) => value));
  return query.size ? `?${query}` : '';
}

/** Whose app it is; an administrator may have uploaded it for somebody. */
export const ownerName = ({ owner }: Pick<AdminAppRow, 'owner'>) => owner?.name || '平台代传';

type Options = readonly (readonly [value: string, label: string])[];

const TYPES: Options = [
  ['', '全部类型'],
  ['web', 'Web 应用'],
  ['cs', 'Windows 客户端'],
  ['android', 'Android 应用'],
  ['harmony', 'HarmonyOS 应用'],
];
const STATES: Options = [
  ['', '全部状态'],
  ['published', '已上架'],
  ['review', '待审核'],
  ['dev', '开发版'],
  ['offline', '已下架'],
];
const ORDERS: Options = [
  ['updated', '最近更新'],
  ['name', '名称'],
  ['downloads', '下载量'],
];

/** The fields above the list. `change` gets what was chosen, and text once its writer pauses. */
export function filterTools(change: (part: Partial<AppFilter>) => void) {
  const search = debounce(() => change({}), 360);
  return (filter: AppFilter, apps: readonly AdminAppRow[]): TemplateResult => {
    const choice = (name: keyof AppFilter, label: string, options: Options) =>
      picker(label, options, filter[name] || options[0]![0], (value) => change({ [name]: value }));
    const categories = (known.catalog?.categories ?? []).map(({ id, name }) => [id, name] as const);
    const owners = [...new Set(apps.map(ownerName))].map((name) => [name, name] as const);
    return html`
      <input type="search" aria-label="搜索应用" placeholder="搜索应用名 / appId / 说明 / 开发者" autocomplete="off"
        spellcheck="false" .value=${live(filter.q)}
        @input=${({ currentTarget }: Event) => {
          filter.q = (currentTarget as HTMLInputElement).value; // a redraw meanwhile leaves it as it was typed
          search();
        }}>
      ${choice('type', '类型', TYPES)} ${choice('status', '状态', STATES)}
      ${choice('category', '分类', [['', '全部分类'], ...categories])}
      ${choice('owner', '开发者', [['', '全部开发者'], ...owners])} ${choice('sort', '排序', ORDERS)}
      <span class="hint">筛选条件会写入地址栏，可分享</span>`;
  };
}
