/*
 * Draws the page's head from the shared state and wires its controls to loading and search.
 * Choosing a scale updates the store and the state before it loads the catalog again, while the
 * refresh button repeats whatever the open tab depends on. The tags describe the loaded stats, so
 * they can differ from the chosen scale until a load has succeeded.
 */
import { html } from 'lit';
import { asRecord, textOf } from '#common/text';
import type { CatalogStats } from '#contracts/catalog-views';
import { statusTag, store, type Tone, whileBusy } from '#kit';
import { loadAll } from './loading/load.ts';
import { search } from './search.ts';
import { type CatalogPageState, change, SCALE_KEY, SCALES, state } from './state.ts';
import { loadConnectors } from './views/connectors.ts';

const TONES: Record<CatalogPageState['connection']['state'], Tone> = { loading: 'plain', ok: 'ok', err: 'bad' };

/** The page's own head, which is left out inside the client's frame. */
export function topBar() {
  const { stats, connection, subline } = state;
  return html`
    <img src="brand/icon.svg" alt="" width="32" height="32">
    <div class="row grow">
        <h1>城轨物联数据目录</h1>
        <span class="tag" title=${stats ? sourceHint(stats) : ''}>${sourceName(stats)}</span>
        <span class="tag">${stats?.scale === 'REAL' ? '现场接入' : `${stats?.scale ?? 'M'} 档`}</span>
    </div>
    <input type="search" id="search" placeholder="搜索车站 / 线路 / 系统（回车）" aria-label="搜索车站、线路或系统"
      autocomplete="off" spellcheck="false" @keydown=${search}>
    <label class="row">规模
      <select @change=${chooseScale}>
        ${SCALES.map(({ id, label }) => html`<option value=${id} .selected=${state.scale === id}>${label}</option>`)}
      </select>
    </label>
    <button type="button" title="重新拉取目录数据" @click=${whileBusy(refresh)}>刷新</button>
    <span id="connection" role="status">${statusTag(TONES[connection.state], connection.text)}</span>
    <p class="hint">${subline}</p>
  `;
}

/**
 * On the connector tab this probes again and leaves the catalog as it is; on any other tab it
 * loads the catalog and probes nothing.
 */
function refresh(): Promise<void> {
  return state.tab === 'connectors' ? loadConnectors() : loadAll();
}

/**
 * The stored value is what `state` starts with at the next visit.
 */
function chooseScale({ target }: Event): void {
  const scale = (target as HTMLSelectElement).value;
  store.set(SCALE_KEY, scale);
  change({ scale });
  void loadAll();
}

/**
 * The default covers stats that are not loaded yet, which read as 仿真. Stress data is named as such
 * even when it is also simulated.
 */
function sourceName({ stress, simulated }: Partial<CatalogStats> = { simulated: true }): string {
  if (stress) return '压测放大';
  return simulated ? '仿真' : '真实';
}

function sourceHint({ dataSource, simulated }: CatalogStats): string {
  if (dataSource) {
    const { stationNames, lineLength, note } = asRecord(dataSource);
    return [stationNames, lineLength, note].map(textOf).join('\n');
  }
  return simulated ? '仿真数据不代表真实运营数据；切真实只换数据源' : '数据来自物联组件实际接入（不含仿真）';
}
