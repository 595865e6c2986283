/*
 * Turns catalogue entries or connectors into one common shape, `Source`, so that a single table
 * can show either. `sourcesOf` picks which of the two is used; `entrySource` and `connectorSource`
 * then work out the texts, the state and what the view button opens. Connectors matter in both
 * cases, because an entry's state also depends on the probes of the connectors it refers to.
 */
import { html } from 'lit';
import type { CatalogEntry } from '#contracts/data-service';
import { dayAndTime, facts, statusTag, type Tone } from '#kit';
import type { ConnectorRow } from '../connectors/data.ts';
import { showConnector } from '../connectors/dialogs.ts';
import { connectorState, entryKind } from '../connectors/names.ts';
import { showInfo } from '../say.ts';

/** Something that data comes from: an entry of the catalogue, or a connector while it has none. */
export interface Source {
  id: string;
  name: string;
  system: string;
  kinds: string[];
  /**
   * The tone and the wording of the tag, in the order in which `statusTag` takes them.
   */
  state: [Tone, string];
  /** When it was last heard of. */
  at: string;
  /**
   * Finished text and not a number, such as `12 点`, `3 引用` or a dash.
   */
  points: string;
  show: () => void;
}

export function sourcesOf(entries: readonly CatalogEntry[], connectors: readonly ConnectorRow[]): Source[] {
  // The two are never mixed: a single entry, even an archived one, is enough for connectors to
  // stop being listed themselves. Without entries, connectors that are not configured are left
  // out.
  if (entries.length) return entries.map((entry) => entrySource(entry, connectors));
  return connectors.filter(({ configured }) => configured).map(connectorSource);
}

function entrySource(entry: CatalogEntry, connectors: readonly ConnectorRow[]): Source {
  const { id, name, system, updatedAt, refs, kind, description } = entry;
  // Kept as a value of its own because the dialog below shows the same texts as the table row. An
  // entry of kind `point` counts as one point however many references it has.
  const source = {
    id,
    name,
    system,
    kinds: [entryKind(entry)],
    state: entryState(entry, connectors),
    at: dayAndTime(updatedAt),
    points: kind === 'point' ? '1 点' : refs.length ? `${refs.length} 引用` : '—',
  };
  const references = refs.map(
    ({ connectorId, deviceCode }) => (connectorId || '—') + (deviceCode ? `:${deviceCode}` : ''),
  );
  const show = () =>
    showInfo(
      `接入源 · ${name}`,
      () => html`
        ${facts([
          ['名称', name],
          ['来源系统', system],
          ['类型', source.kinds[0]],
          ['状态', statusTag(...source.state)],
          ['最近同步', source.at],
          ['点数', source.points],
          ['引用', references.join('、')],
          ['描述', description],
        ])}
        <p class="hint">目录条目与运行态连接器是两本账：这里是已登记的接入源条目；连接器运行健康在「连接器」页按可用凭据展示。</p>`,
    );
  return { ...source, show };
}

/** An entry is no better than the connectors that it names. */
function entryState({ status, refs }: CatalogEntry, connectors: readonly ConnectorRow[]): [Tone, string] {
  const named = new Set(refs.map(({ connectorId }) => connectorId));
  // A connector counts as failed when it is configured and its last probe was not ok. One that has
  // not been probed yet says nothing against the entry.
  const failed = connectors.some(({ id, configured, probe }) => named.has(id) && configured && probe && !probe.ok);
  // Comes before the status, so a published entry with one failing connector out of three shows as
  // failed.
  if (failed) return ['bad', '失败'];
  if (status === 'published') return ['ok', '已接入'];
  return status === 'draft' ? ['warn', '同步中'] : ['plain', '已下架'];
}

function connectorSource(row: ConnectorRow): Source {
  const { id, name, capabilities, probe, registry, catalog } = row;
  // Takes the system from the first capability's prefix: `real.prop.APumpStatus` gives `real`,
  // shown as `REAL`. Without capabilities, or without a prefix ending in a dot or colon, the
  // connector's id is used and keeps its own letter case.
  const [, system = id] = /^([a-z\d-]+)[.:]/i.exec(capabilities?.[0] ?? '') ?? [];
  const { devices, asOf } = (catalog ?? {}) as { devices?: unknown; asOf?: string };
  // Both counts come from loosely typed data, so they are compared through `Number` below. Points
  // above zero win, then devices above zero; missing or unreadable counts end as a dash.
  const { points } = (probe?.raw as { stats?: { points?: unknown } } | undefined)?.stats ?? {};
  return {
    id,
    name: name || id,
    system: system === id ? id || '—' : system.toUpperCase(),
    kinds: dataKinds(row),
    state: connectorState(row),
    at: dayAndTime(registry?.lastSeenAt || probe?.asOf || asOf),
    points: Number(points) > 0 ? `${points} 点` : Number(devices) > 0 ? `${devices} 台设备` : '—',
    show: () => showConnector(row),
  };
}

/** What kinds of data a connector brings, as the names of its capabilities suggest. */
function dataKinds({ capabilities, catalog }: ConnectorRow): string[] {
  // The line break keeps a pattern from matching across the end of one name and the start of the
  // next.
  const names = (capabilities ?? []).join('\n').toLowerCase();
  // One connector can bring several kinds. `real.prop.APumpStatus` matches `status` and gives
  // `实时点`; a connector with a catalogue gets `设备` whatever its capabilities are called. Patterns
  // that do not match leave `false`, which the filter drops.
  const kinds = [
    (catalog || /list|device|catalog/.test(names)) && '设备',
    /propert|point|realtime|status|telemetry/.test(names) && '实时点',
    /model|schema|attribute/.test(names) && '物模',
  ].filter((kind) => typeof kind === 'string');
  // A connector whose names give no hint still needs a tag, so it counts as one that brings
  // devices.
  return kinds.length ? kinds : ['设备'];
}
