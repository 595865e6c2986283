/*
 * Shows the points of one device in the drawer and keeps reading them until that view of the
 * drawer ends. The view's abort signal governs it all: it goes along with each request, makes a
 * late reply be dropped and ends the loop. The table is built once and kept, while the lines
 * around it are drawn anew with each reading.
 */
import { html } from 'lit';
import type { DeviceProperty, RealDevice } from '#contracts/catalog';
import { clockSeconds, dataTable, orDash, pageState, whileBusy } from '#kit';
import { deviceProperties } from '../../data/station/devices.ts';
import { replyFault } from '../reply-fault.ts';
import { openDrawer } from './drawer.ts';
import { enumLabel, FEW, onlineTag, rwLabel } from './labels.ts';

const POLL_MS = 5000;

/** What a device says, for as long as it is looked at. */
export async function openDeviceStatus(device: RealDevice): Promise<void> {
  const { deviceCode, deviceName, locationName, locationCode, subSystemName } = device;
  const view = openDrawer({
    title: deviceName,
    subtitle: [deviceCode, locationName || locationCode, subSystemName].filter(Boolean).join(' · '),
    body: () => pageState({ state: 'loading', text: '正在读取设备状态…' }),
  });
  const { signal } = view;
  let points: ReturnType<typeof pointTable> | undefined;

  // Shared by the loop and the refresh button. A failed reading replaces the body with the reason
  // but ends nothing, so the next good one brings the table back.
  const read = async () => {
    const reply = await deviceProperties(deviceCode, signal);
    if (signal.aborted) return;
    // A reply can be ok and still carry a refusal: a non-zero `errorCode` counts as a failure, 0
    // or none doesn't.
    const refusal = (reply.ok && reply.data?.errorCode) || 0;
    if (!reply.ok || refusal) {
      const fault = refusal ? `物联组件拒绝了这次读取（errorCode ${refusal}）` : replyFault(reply);
      return view.update({ body: () => html`<p class="fault" role="alert">读取设备状态失败：${fault}</p>` });
    }
    const properties = reply.data?.properties ?? [];
    // The first good reading decides by its number of points whether there is a search field, for
    // as long as this view lasts.
    points ??= pointTable(properties.length);
    points.show(properties);
    const time = clockSeconds();
    view.update({ body: () => statusOf(device, properties, time, read, points!.element) });
  };

  await read();
  // The pause starts when a reading is done, so the loop's own readings never overlap. A hidden
  // page skips the reading but keeps the loop going. The promise of `openDeviceStatus` settles
  // only after the view has ended.
  while (!signal.aborted) {
    await new Promise((resolve) => setTimeout(resolve, POLL_MS));
    if (!signal.aborted && !document.hidden) await read();
  }
}

function statusOf(
  { online }: RealDevice,
  properties: DeviceProperty[],
  time: string,
  read: () => Promise<void>,
  table: HTMLElement,
) {
  // A point without a quality counts as good: of "good", an empty quality and some other word, two
  // are good.
  const good = properties.filter(({ quality }) => !quality || quality === 'good').length;
  return html`
    <p class="row">
      ${onlineTag(online)}
      <span class="grow">${properties.length} 个点位 · 正常 ${good} · ${time}</span>
      <button type="button" class="small" @click=${whileBusy(read)}>刷新</button>
    </p>
    ${table}
    <p class="hint">只读展示，取自物联组件实时属性；停留 5 秒自动刷新（也可点「刷新」）。写操作需在能力调测页走授权。</p>`;
}

function pointTable(count: number) {
  return dataTable<DeviceProperty>({
    label: '实时点位',
    key: ({ code }) => code,
    columns: [
      {
        title: '点位',
        value: ({ name, code }) => `${name} ${code}`,
        cell: ({ name, code }) => html`${name}<br><span class="muted">${code}</span>`,
        class: 'long',
      },
      { title: '当前值', cell: (property) => html`<b>${enumLabel(property)}</b>` },
      { title: '单位', cell: ({ unit }) => orDash(unit) },
      { title: '读写', cell: ({ readWriteFlag }) => rwLabel(readWriteFlag) },
      { title: '质量', cell: ({ quality }) => orDash(quality) },
    ],
    empty: '没有读到点位',
    search: count > FEW ? '按名称或编码找点位' : undefined,
  });
}
