/*
 * Puts three tables on one page: the sources, the recent records and the catalogue with its draft
 * form. Loading the sources drives the rest, because it loads connectors, catalogue and records
 * together and builds its own rows from the first two. `enter` loads once, `forget` makes the next
 * entry load again, and `reload` loads regardless. The catalogue and the connector data are handed
 * in by the caller, which shares them with the connectors view.
 */
import { html } from 'lit';
import type { CatalogEntry } from '#contracts/data-service';
import { goTo, statusTag, titled, type View, whileBusy } from '#kit';
import type { Connectors } from '../connectors/data.ts';
import type { Reloaded } from '../connectors/view.ts';
import { type List, list } from '../list.ts';
import { attempt } from '../say.ts';

import { draftForm } from './draft.ts';
import { syncRecords } from './records.ts';
import { type Source, sourcesOf } from './sources.ts';

const toConnectors = () => goTo('#/connectors');

/** What has been taken in, how that went lately, and the catalogue that clients see. */
export function ingest(connectors: Connectors, catalog: List<CatalogEntry>): View & Reloaded {
  // Tells `enter` whether a load has been started, not whether it succeeded.
  let loaded = false;
  const records = syncRecords();
  const sources = list<Source>({
    label: '接入源清单',
    key: ({ id }) => id,
    loading: '正在读取目录与同步记录…',
    failed: '接入源加载失败：',
    async load() {
      // The three requests run side by side. `allSettled` waits for all of them, so `catalog.rows`
      // below is read after the catalogue has finished loading.
      const asked = [connectors.loadConnectorData(), catalog.load(), records.load()] as const;
      const [found, entries] = await Promise.allSettled(asked);
      // Without the catalogue there is no telling which sources exist, so its failure fails this
      // table. Failed connectors merely count as none, and a failure of the records is left to
      // their own table.
      if (entries.status === 'rejected') throw entries.reason;
      return sourcesOf(catalog.rows, found.status === 'fulfilled' ? found.value.rows : []);
    },
    columns: [
      {
        title: '名称',
        value: ({ name }) => name,
        cell: ({ name, id }) => html`<strong>${name}</strong><div class="hint">${id}</div>`,
        class: 'long',
      },
      { title: '来源系统', value: ({ system }) => system },
      {
        title: '类型',
        value: ({ kinds }) => kinds.join(' '),
        cell: ({ kinds }) => kinds.map((kind) => html`<span class="tag">${kind}</span> `),
      },
      { title: '状态', value: ({ state }) => state[1], cell: ({ state }) => statusTag(...state) },
      { title: '最近同步', value: ({ at }) => at },
      { title: '点数', value: ({ points }) => points },
      {
        title: '操作',
        class: 'actions',
        cell: ({ show }) => html`
          <button type="button" class="small" @click=${show}>查看</button>
          <button type="button" class="small" @click=${toConnectors}>去连接器</button>`,
      },
    ],
    empty: () => html`
      <div class="page-state" data-state="empty">
        <p><strong>还没有接入源，去连接器里先配一个数据源</strong></p>
        <p class="hint">连接器配好后，这里会显示设备、物模与实时点的接入状态。</p>
        <button type="button" class="primary" @click=${toConnectors}>去连接器</button>
      </div>`,
  });
  // `load` can be handed over bare because the list's method works on its enclosed table and not
  // on `this`.
  const draft = draftForm(catalog.load);

  async function reload(): Promise<void> {
    // Set before waiting, so that entering the view again during a slow load does not start a
    // second one. It stays set after a failure; the refresh button or `forget` opens the way to
    // another try.
    loaded = true;
    await sources.load().catch(() => {}); // the table itself says why
  }
  const refresh = (act: () => Promise<void>) => html`<button type="button" @click=${whileBusy(act)}>刷新</button>`;

  return {
    id: 'ingest',
    label: '数据接入',
    // `void` drops the promise, so entering does not wait for the data.
    enter: () => void (loaded || reload()),
    reload,
    forget() {
      loaded = false;
    },
    draw: () => html`
      ${titled({
        title: '接入源清单',
        hint: '设备、物模与实时点的接入状态；数据来自连接器健康探测，不在这里改配置。',
        tools: refresh(reload),
        content: sources.element,
      })}
      ${titled({
        title: '同步与失败记录',
        hint: '最近 50 条，包含能力调用与目录/连接器变更审计。',
        tools: refresh(() => records.load().catch(() => {})),
        content: records.element,
      })}
      ${titled({
        title: '目录管理',
        hint: '草稿 → 发布 → 下架；列表 + 页内确认',
        tools: refresh(() => attempt('', catalog.load)),
        content: html`<div class="card">${draft}</div>${catalog.element}`,
      })}`,
  };
}
