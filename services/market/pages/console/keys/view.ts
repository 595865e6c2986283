/*
 * Lists the data keys of the whole project, narrowed by filters that the address carries. `enter`
 * takes the filter from the query and starts a load, which reads apps and keys together, works out
 * the fingerprints and then fills the table. The table, the count in the head and the controls
 * share one `filter`, so `change` updates it, writes the address and redraws both table and page.
 * Apps only add names and owners; the list comes up without them.
 */
import { html, type TemplateResult } from 'lit';
import { live } from 'lit/directives/live.js';
import type { AppKeyRecord, KeyList } from '#contracts/app-keys';
import type { AdminAppRow } from '#contracts/market-admin';
import { dataTable, noteInAddress, orDash, pageState, type View } from '#kit';
import { listApps } from '../../calls/admin.ts';
import { listKeys } from '../../calls/keys.ts';
import { expiringSoon, keyFingerprint, keyStateOf } from '../../shared/data-access.ts';
import { KEY_KIND_LABEL, KEY_STATUS_LABEL, keyKindLabel } from '../../shared/labels.ts';
import { keyStatusPill } from '../../shared/pills.ts';
import { dayOf } from '../../shared/texts.ts';
import { known, noteWaiting, page } from '../known.ts';
import { dayOverTime, head, loaded, picker } from '../parts.ts';
import { keyActions } from './actions.ts';
import { incompleteNote } from './incomplete.ts';
import { openIssueKeyModal } from './operations.ts';
import { scopeCell } from './scopes.ts';

/**
 * These are both the fields of the filter and the names in the address. A new one also needs its
 * condition in `isShown`.
 */
const NAMES = ['appId', 'owner', 'status', 'kind', 'expiring'] as const;

/** What the list is narrowed down to; the address holds it. Empty means any; `expiring` is `1` or empty. */
type KeyFilter = Record<(typeof NAMES)[number], string>;

/**
 * `status=active` gives that status and four empty strings; a name that is missing counts the same
 * as an empty one.
 */
const filterIn = (query: URLSearchParams) =>
  Object.fromEntries(NAMES.map((name) => [name, query.get(name) ?? ''])) as KeyFilter;

interface Keys extends KeyList {
  /** Without them keys go by the ids of their apps. */
  apps: AdminAppRow[];
}

/** Every data key of the project, whether the market keeps it or the data service alone knows it. */
export function pageKeys(): View {
  let filter = filterIn(new URLSearchParams());
  // Working out a fingerprint is asynchronous but cells are drawn at once, so the results wait
  // here under their `keyId`.
  const fingerprints = new Map<string, string>();
  const found = loaded<Keys>('加载应用 KEY…', async (signal) => {
    const [apps, keys] = await Promise.all([listApps(signal), listKeys(signal)]);
    // Only the keys decide whether the load fails. Naming `data` as undefined lets their failed
    // reply stand for the wider `Keys` type.
    if (!keys.ok) return { ...keys, data: undefined };
    const data = { ...keys.data, apps: apps.ok ? apps.data.apps : [] };
    // Has to finish before the table is shown, or cells would be drawn with a dash in place of the
    // fingerprint.
    await Promise.all(data.keys.map(async ({ keyId }) => fingerprints.set(keyId, await keyFingerprint(keyId))));
    // The load may have been aborted during either wait, and must then leave the table and the
    // count alone.
    if (!signal.aborted) {
      noteWaiting({ keys: data.keys.filter((key) => expiringSoon(key)).length });
      table.show(data.keys);
    }
    return { ...keys, data };
  });
  const appOf = ({ appId }: AppKeyRecord) => found.value?.apps.find((app) => app.appId === appId);
  const ownerOf = (key: AppKeyRecord) => appOf(key)?.owner?.name || '平台代传';
  // All conditions have to hold, and an empty one holds for any key. With `status` at `active` and
  // `expiring` at `1`, only active keys that end soon remain. A key without a kind counts as
  // `app`.
  const isShown = (key: AppKeyRecord) =>
    (!filter.appId || key.appId === filter.appId) &&
    (!filter.owner || ownerOf(key) === filter.owner) &&
    (!filter.status || keyStateOf(key) === filter.status) &&
    (!filter.kind || (key.kind || 'app') === filter.kind) &&
    (!filter.expiring || expiringSoon(key));
  // Both redraws are needed: the table's for the rows, the page's for the count in its head.
  const change = (part: Partial<KeyFilter>) => {
    Object.assign(filter, part);
    noteInAddress(filter);
    table.redraw();
    page.redraw();
  };
  const table = dataTable<AppKeyRecord>({
    label: '应用 KEY',
    key: ({ keyId }) => keyId,
    filter: isShown,
    tools: () => tools(filter, found.value?.apps ?? [], change),
    empty: () =>
      pageState({ state: 'empty', text: '还没有应用 KEY', more: '点「签发新 KEY」或在应用详情的 KEY Tab 签发' }),
    unmatched: () => pageState({ state: 'empty', text: '当前筛选没有匹配的 KEY', more: '清除筛选条件后重试' }),
    columns: [
      { title: 'KEY', cell: (key) => keyCell(key, fingerprints.get(key.keyId)) },
      { title: '应用', cell: (key) => appCell(key, appOf(key)) },
      { title: '开发者', cell: (key) => html`<div class="cut" title=${ownerOf(key)}>${ownerOf(key)}</div>` },
      { title: '类型', cell: ({ kind }) => keyKindLabel(kind) },
      { title: '数据范围（中文）', class: 'long', cell: scopeCell },
      { title: '状态', cell: keyStatusPill },
      {
        title: '到期',
        value: ({ expiresAt }) => expiresAt,
        cell: ({ expiresAt }) => (expiresAt ? dayOf(expiresAt) : '长期'),
      },
      { title: '创建', value: ({ createdAt }) => createdAt, cell: ({ createdAt }) => dayOverTime(createdAt) },
      { title: '操作', class: 'actions', cell: (key) => keyActions(key, found.load) },
    ],
  });
  const issue = async () => {
    // Closing the dialog without issuing a key leaves the list as it is.
    if (await openIssueKeyModal({ apps: found.value?.apps })) await found.load();
  };
  return {
    id: 'keys',
    label: '应用 KEY',
    count: () => known.waiting.keys,
    enter({ query }) {
      filter = filterIn(query);
      // Rows from an earlier visit follow the new address right away, without waiting for the
      // load.
      table.redraw();
      void found.load();
    },
    draw: () => html`
      ${head(
        '应用 KEY（全工程）',
        countText(found.value, isShown, Object.values(filter).some(Boolean)),
        found.load,
        html`<button type="button" class="primary" ?disabled=${!found.value} @click=${issue}>签发新 KEY</button>`,
      )}
      ${found.shown(
        (list) => html`
          ${incompleteNote(list)} ${table.element}
          <p class="hint">KEY 明文不在列表里展示；「查看」会显式解密一次并弹窗显示。指纹是 keyId 的 SHA-256 前 8 位，仅用于人工核对。</p>`,
      )}`,
  };
}

/**
 * With 3 of 12 keys matching, a filter makes it 3 and the total of 12; without one only the 12 is
 * named. An incomplete list says "at least". Keys that end soon are counted over the whole list,
 * whatever the filter.
 */
function countText(list: KeyList | null, isShown: (key: AppKeyRecord) => boolean, isFiltered: boolean) {
  if (!list) return '共 … 把';
  const { keys, incomplete } = list;
  const all = isFiltered ? ` / 全部 ${keys.length}` : '';
  const soon = keys.filter((key) => expiringSoon(key)).length;
  return `${incomplete ? '至少' : '共'} ${keys.filter(isShown).length} 把${all} · 30 天内到期 ${soon} 把 · 吊销与查看明文只在本控制台`;
}

function tools(filter: KeyFilter, apps: readonly AdminAppRow[], change: (part: Partial<KeyFilter>) => void) {
  // An app without an owner's name yields an empty array, which `flatMap` drops, and the set keeps
  // one entry for each name.
  const owners = [...new Set(apps.flatMap(({ owner }) => owner?.name || []))];
  // Each picker starts with an empty value for "any" and changes its own field alone, so the other
  // filters stay.
  const choice = (name: keyof KeyFilter, label: string, all: string, options: (readonly [string, string])[]) =>
    picker(label, [['', all], ...options], filter[name], (value) => change({ [name]: value }));
  const tick = ({ currentTarget }: Event) =>
    change({ expiring: (currentTarget as HTMLInputElement).checked ? '1' : '' });
  // `live` compares with the box as it stands on the page, not with what was drawn last. So the
  // tick follows the filter even after somebody has clicked it.
  return html`
    ${choice(
      'appId',
      '应用',
      '全部应用',
      apps.map(({ appId, name }) => [appId, `${name}（${appId}）`]),
    )}
    ${choice(
      'owner',
      '开发者',
      '全部开发者',
      owners.map((name) => [name, name]),
    )}
    ${choice('status', '状态', '全部状态', Object.entries(KEY_STATUS_LABEL))}
    ${choice('kind', '类型', '全部类型', Object.entries(KEY_KIND_LABEL))}
    <label class="row"><input type="checkbox" .checked=${live(filter.expiring === '1')} @change=${tick}>30 天内到期</label>
    <span class="hint">筛选条件会写入地址栏，可分享；宽表格在框内横向滚动</span>`;
}

/**
 * The dash stands in only where no fingerprint was found. An empty `mask` means that the market
 * doesn't keep the key, and the cell says so.
 */
const keyCell = ({ keyId, mask }: AppKeyRecord, fingerprint = '—'): TemplateResult => html`
  <code>${keyId}</code>
  <div class="hint">${mask ? html`<code>${mask}</code>` : '（不在市场库）'}</div>
  <div class="hint">指纹 <code>${fingerprint}</code></div>`;

/**
 * If the app isn't known, its id takes the place of the name and appears on both lines.
 */
const appCell = ({ appId }: AppKeyRecord, app: AdminAppRow | undefined): TemplateResult =>
  html`<div class="cut" title=${app?.name ?? ''}>${app?.name || appId}</div><div class="hint cut">${orDash(appId)}</div>`;
