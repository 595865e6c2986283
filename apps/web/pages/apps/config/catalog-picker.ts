/*
 * Lets the developer pick a system, a device type and a data domain from the station's catalogue
 * and add them to the request. loadCatalog stores its answer on the config, and catalogPicker
 * draws from there: nothing while closed, a loading text before the answer, a fault, or three
 * dependent select boxes. The choice itself is kept in the wish, so a redraw doesn't lose it.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { live } from 'lit/directives/live.js';
import { catalogNodes } from '../../data/station/catalog.ts';
import type { Config, Wish } from './records.ts';
import { addPicked } from './wish.ts';

/** Asked once an opening: what the manifest declares can be applied for without it. */
export async function loadCatalog(config: Config): Promise<void> {
  // A failed answer is stored as well, so it is not asked for again while this config lives.
  if (config.catalog) return;
  const reply = await catalogNodes();
  // Undefined means that there was no usable answer, which the next steps keep apart from an empty
  // list.
  const nodes = reply.ok && Array.isArray(reply.data?.nodes) ? reply.data.nodes : undefined;
  const reason = reply.ok ? reply.data?.reason : '';
  const away = reason || '目录服务不可达，只能申请 app.json 已声明的范围。';
  // Nodes that arrived are shown even if a reason came with them. An empty list is a fault only
  // with a reason, which is then the text; without one the picker opens with nothing to choose. No
  // usable list is a fault in any case.
  config.catalog = { nodes: nodes ?? [], fault: nodes?.length || (nodes && !reason) ? '' : away };
  config.redraw();
}

/** Lets the developer choose data that the app doesn't declare. */
export function catalogPicker(config: Config, wish: Wish): TemplateResult | typeof nothing {
  const { picker, errors } = wish;
  if (!picker.open) return nothing;
  if (!config.catalog) return html`<p class="hint" role="status">正在读取数据目录…</p>`;
  const { nodes, fault } = config.catalog;
  if (fault) return html`<p class="notice warn" role="alert">${fault}</p>`;
  // Whoever changes an outer choice must pass empty values for the inner ones, as the calls below
  // do. Otherwise a domain could stay picked that the new system or type doesn't offer.
  const pick = (change: Partial<Wish['picker']>) => {
    Object.assign(picker, change);
    config.redraw();
  };
  const node = nodes.find(({ system }) => system === picker.system);
  const types = node?.deviceTypes ?? [];
  // Until a device type is chosen, the domains of all types of the system are offered. Types often
  // share domains, so the Map below keeps one option for each id.
  const domains = types
    .filter(({ deviceType }) => !picker.deviceType || deviceType === picker.deviceType)
    .flatMap(({ dataDomains }) => dataDomains);
  return html`<div class="picker">
    ${choice(
      '系统',
      picker.system,
      nodes
        .filter(({ state }) => state !== 'missing')
        .map(({ system, systemName }) => [system, `${system} ${systemName}`]),
      (system) => pick({ system, deviceType: '', domain: '' }),
    )}
    ${choice(
      '设备类型',
      picker.deviceType,
      types.map(({ deviceType, deviceTypeName }) => [deviceType, `${deviceTypeName || deviceType} ${deviceType}`]),
      (deviceType) => pick({ deviceType, domain: '' }),
    )}
    ${choice(
      '数据域',
      picker.domain,
      [...new Map(domains.map(({ id, title }) => [id, `${title || id} ${id}`]))],
      (domain) => pick({ domain }),
    )}
    <button type="button" class="small" @click=${() => {
      addPicked(wish);
      config.redraw();
    }}>加入申请</button>
    <p class="hint">目录范围加入后行尾标「目录」；写域同样需要写权限说明。</p>
    ${errors.catalog ? html`<p class="fault" role="alert">${errors.catalog}</p>` : nothing}
  </div>`;
}

function choice(
  label: string,
  value: string,
  options: (readonly [value: string, label: string])[],
  choose: (value: string) => void,
): TemplateResult {
  // live sets the box back to the stored value even if the user's change has altered the element
  // since the last drawing. The empty option makes it possible to take a choice back.
  return html`<select aria-label=${label} .value=${live(value)}
    @change=${({ target }: Event) => choose((target as HTMLSelectElement).value)}>
    <option value="">选择${label}</option>
    ${options.map(([code, name]) => html`<option value=${code} ?selected=${code === value}>${name}</option>`)}
  </select>`;
}
