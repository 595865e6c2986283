import { html } from 'lit';
import type { CatalogEntry } from '#contracts/data-service';
import { statusTag } from '#kit';
import type { ConnectorRow } from './data.ts';
import { showConnector, showReferences } from './dialogs.ts';
import { connectorKind, connectorState, heartbeat, probeLine } from './names.ts';

/** A line of the table: a connector, or what the catalogue says of one. */
export interface Line {
  id: string;
  name: string;
  /** Below the name. */
  more: string;
  kind: string;
  address: string | null | undefined;
  health: () => unknown;
  canTest: boolean;
  show: () => void;
  /** Where the result of a test is noted. */
  row?: ConnectorRow;
}

export function connectorLine(row: ConnectorRow, successRate: (id: string) => string): Line {
  const { id, name, version, upstream, configured } = row;
  return {
    id,
    name: name || id,
    more: `${id}@${version || '—'}`,
    kind: connectorKind(row),
    address: upstream,
    health: () => html`
      ${statusTag(...connectorState(row))} ${probeLine(row)}
      <div class="hint">最近心跳 ${heartbeat(row)} · 成功率 ${successRate(id)}</div>`,
    canTest: configured,
    show: () => showConnector(row),
    row,
  };
}

/** One line for each connector that the catalogue's entries name, in their order. */
export function referenceLines(entries: readonly CatalogEntry[]): Line[] {
  const named = entries.flatMap((entry) => entry.refs.map(({ connectorId }) => ({ connectorId, entry })));
  const byId = Map.groupBy(named, ({ connectorId }) => connectorId ?? '');
  byId.delete('');
  return [...byId].map(([id, references]) => ({
    id,
    name: id,
    more: `来自 ${references.length} 个目录条目`,
    kind: '目录引用',
    address: null,
    health: () =>
      html`${statusTag('plain', '未探测')}<div class="hint">当前会话没有 DataAPIKEY，无法读取心跳与成功率</div>`,
    canTest: true,
    show: () =>
      showReferences(
        id,
        references.map(({ entry }) => entry),
      ),
  }));
}
