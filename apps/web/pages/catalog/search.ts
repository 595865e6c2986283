/*
 * Searches the catalogue when Enter is pressed and lists the hits in the drawer. Opening a hit
 * closes that list and leads either to the drawer of a place or to a system on its tab. Failures
 * and empty results are told in a toast and leave the drawer as it is.
 */
import { html } from 'lit';
import type { CatalogHit, CatalogSearch } from '#contracts/catalog-views';
import { failureText, latest } from '#kit';
import { searchCatalog } from '../data/station/catalog.ts';
import { closeDrawer, openDrawer } from './drawers/drawer.ts';
import { selectNode } from './drawers/node.ts';
import { state } from './state.ts';
import { focusSystem } from './tab-row.ts';
import { toast } from './toast.ts';

const TYPES: Record<string, string> = {
  STATION: '车站',
  SECTION: '区间',
  LINE: '线路',
  DEPOT: '车辆段',
  PARKING: '停车场',
  SUBSTATION: '主变',
  OCC: '控制中心',
};

const newest = latest();

export async function search(event: KeyboardEvent): Promise<void> {
  // Read before the await, because currentTarget is null once the event has been dispatched.
  const text = (event.currentTarget as HTMLInputElement).value.trim();
  // While Chinese is being typed, Enter may just confirm the characters; isComposing keeps that
  // from searching.
  if (event.key !== 'Enter' || event.isComposing || !text) return;
  const signal = newest();
  const reply = await searchCatalog(text, state.scale, signal);
  if (signal.aborted) return;
  if (!reply.ok) toast(`搜索失败：${failureText(reply, '没有结果')}`, 'bad');
  else if (!reply.data.hits.length) toast('没有匹配的车站/线路/系统');
  else showHits(text, reply.data);
}

function showHits(text: string, { hits, total }: CatalogSearch): void {
  // The total can be larger than the number of rows; without one the rows are counted.
  openDrawer({
    title: `搜索：${text}`,
    subtitle: `${total ?? hits.length} 条结果`,
    body: () => html`
      <table>
        <thead><tr><th>类型</th><th>名称</th><th>编码</th></tr></thead>
        <tbody>
          ${hits.map(
            (hit) => html`
              <tr class="opens" @click=${() => openHit(hit)}>
                <td>${hit.kind === 'system' ? '系统' : (TYPES[hit.type] ?? hit.type)}</td>
                <td><button type="button" class="link">${hit.name}</button></td>
                <td class="muted">${hit.code}</td>
              </tr>`,
          )}
        </tbody>
      </table>`,
  });
}

function openHit({ kind, id, code }: CatalogHit): void {
  // Closed first, as selectNode opens the drawer again only after its reply.
  closeDrawer();
  if (kind === 'node') void selectNode(id);
  else focusSystem(code);
}
