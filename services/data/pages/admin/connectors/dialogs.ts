/*
 * Opens the information dialogs for a connector: its configuration, the catalogue entries that
 * refer to it, and where to switch it off. Each hands `showInfo` a title and a function that
 * builds the body. They change nothing themselves and send the reader to the maintenance page
 * through `maintenanceLink`.
 */
import { html, type TemplateResult } from 'lit';
import type { CatalogEntry } from '#contracts/data-service';
import { dayAndTime, facts, statusTag } from '#kit';
import { showInfo } from '../say.ts';
import type { ConnectorRow } from './data.ts';
import { connectorKind, connectorState, entryKind } from './names.ts';

/** Where connectors are configured, switched off and given their passwords. */
export function maintenanceLink(text = '环境/工程配置维护'): TemplateResult {
  // `noreferrer` also cuts the opener, so the new tab gets no handle on this page.
  return html`<a href="/env/console/" target="_blank" rel="noreferrer">${text}</a>`;
}

export function showConnector(row: ConnectorRow): void {
  const { id, name, version, upstream, capabilities, registry, catalog } = row;
  // A catalogue without `devices` has no size to show. With 12 devices and no `online` the text is
  // '12 台设备 · 在线 —', while a count of 0 stays 0.
  const size =
    catalog && 'devices' in catalog ? `${catalog.devices ?? '—'} 台设备 · 在线 ${catalog.online ?? '—'}` : '—';
  showInfo(
    `连接器配置 · ${name || id}`,
    () => html`
      ${facts([
        ['驱动', `${id}@${version || '—'}`],
        ['类型', connectorKind(row)],
        ['目标地址', upstream],
        ['状态', statusTag(...connectorState(row))],
        ['能力', (capabilities ?? []).join(', ')],
        ['最近心跳', registry?.lastSeenAt ? dayAndTime(registry.lastSeenAt) : '未上报心跳'],
        ['目录规模', size],
        ['配置来源', '环境/工程配置（凭据、地址和启停在那边维护；本页只读）'],
      ])}
      <p class="hint">本页不展示、也不修改任何凭据。停用或改地址请到 ${maintenanceLink()}。</p>`,
  );
}

/** What the catalogue tells of a connector that this page may not see itself. */
export function showReferences(id: string, entries: readonly CatalogEntry[]): void {
  showInfo(
    `连接器配置 · ${id}`,
    () => html`
      ${facts([
        ['驱动', id],
        ['类型', '目录引用'],
        ['目标地址', '—（运行时配置未通过管理令牌开放）'],
        ['引用条目', `${entries.length} 个`],
      ])}
      <p>以下目录条目引用了 ${id}；运行态健康需要在数据服务侧用 DataAPIKEY 读取。</p>
      <ul>${entries.map((entry) => html`<li>${entry.name}（${entry.system} · ${entryKind(entry)} · ${entry.status}）</li>`)}</ul>
      <p class="hint">配置、凭据和启停请到 ${maintenanceLink()}。</p>`,
  );
}

/**
 * Without a name the title falls back to the id; the body uses the id, which identifies the
 * configuration to change.
 */
export function showStop(id: string, name = id): void {
  showInfo(
    `停用连接器 · ${name}`,
    () => html`
      <p>本后台只读展示运行配置，不能在这里停用或改凭据。</p>
      <p>请到 ${maintenanceLink()} 里停用或移除 ${id} 的配置；改完回到本页刷新即可看到状态变化。</p>`,
  );
}
