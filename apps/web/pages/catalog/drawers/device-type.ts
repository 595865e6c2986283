/*
 * Lists the devices of one type in one system in the drawer, and leads from a device to its live
 * status. The drawer opens at once with a loading text; then the full device list is fetched,
 * narrowed by `devicesOfType` and put in its place. If the view has ended by then, its `update`
 * does nothing.
 */
import { html } from 'lit';
import { deviceTypeOf, type RealDevice } from '#contracts/catalog';
import type { CatalogDeviceType, CatalogSystemRow } from '#contracts/catalog-views';
import { dataTable, pageState } from '#kit';
import { figure, percent, pointCount } from '../figures.ts';
import { fetchDeviceList } from './device-list.ts';
import { openDeviceStatus } from './device-status.ts';
import { openDrawer } from './drawer.ts';
import { FEW, onlineTag } from './labels.ts';

type SystemOfType = Pick<CatalogSystemRow, 'code' | 'name'>;

/** The devices of one type in one system, as the IoT engine lists them now. */
export async function openDeviceTypeDrawer(system: SystemOfType, type: CatalogDeviceType): Promise<void> {
  // The numbers in the subtitle come from the catalogue, not from the list fetched below, so the
  // two may differ.
  const view = openDrawer({
    title: [system.name, type.name].filter(Boolean).join(' · '),
    subtitle: `${type.code} · 设备 ${figure(type.devices)} 台 · 点位 ${pointCount(type.points)} 个`,
    body: () => pageState({ state: 'loading', text: '正在读取设备清单…' }),
  });
  const list = await fetchDeviceList();
  // The result is either an array or an object with `fault`; this check also tells the compiler
  // which.
  if ('fault' in list) {
    const body = () => html`
      <p class="fault" role="alert">读取设备清单失败：${list.fault}</p>
      <p class="hint">物联组件不可达时目录只保留元数据。检查「设置 → 工程与服务」里的数据服务地址，或「自检」页的「能力调用」项。</p>`;
    return view.update({ subtitle: '设备清单不可用', body });
  }
  const devices = devicesOfType(list, system.code, type.code);
  // Either way `body` is a function that the drawer calls at each drawing. `deviceTable` itself
  // runs once, here, so redrawing reuses its table.
  const body = devices.length ? deviceTable(devices) : noDevices;
  view.update({ body });
}

/** The catalogue's device types are the engine's sub-systems. What has no code leaves out nothing. */
export function devicesOfType(all: readonly RealDevice[], system: string, type: string): RealDevice[] {
  // An empty argument switches its condition off: 'BAS' with an empty type keeps every BAS device,
  // and two empty strings keep the whole list.
  return all.filter((device) => (!system || device.systemCode === system) && (!type || deviceTypeOf(device) === type));
}

function noDevices() {
  return html`<p class="hint">物联组件没有返回该类型的设备。<br>目录里这一格的台数来自接入台账；设备明细以 /real/devices 为准，两边不一致时先查连接器上报。</p>`;
}

/**
 * Needs at least one device, because the online share divides by their number; the caller shows
 * `noDevices` for an empty list. With 3 of 4 online, `percent` gets 75.
 */
function deviceTable(devices: RealDevice[]): () => unknown {
  const online = devices.filter((device) => device.online).length;
  const table = dataTable<RealDevice>({
    label: '设备清单',
    key: ({ deviceCode }) => deviceCode,
    columns: [
      { title: '设备', value: ({ deviceName }) => deviceName, class: 'long' },
      { title: '编码', value: ({ deviceCode }) => deviceCode, class: 'muted' },
      { title: '位置', value: ({ locationName, locationCode }) => locationName || locationCode },
      {
        title: '状态',
        value: (device) => (device.online ? '在线' : '离线'),
        cell: ({ online }) => onlineTag(online),
      },
    ],
    empty: '没有设备',
    search: devices.length > FEW ? '按名称、编码或位置找设备' : undefined,
    open: { label: ({ deviceName, deviceCode }) => `${deviceName} ${deviceCode}`, run: openDeviceStatus },
  });
  table.show(devices);
  const share = percent((online / devices.length) * 100);
  return () => html`
    <p class="hint">共 ${figure(devices.length)} 台 · 在线 ${figure(online)} 台（${share}）。点任意一台看实时状态，只读。</p>
    ${table.element}`;
}
