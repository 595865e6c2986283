/*
 * Shows the devices of the selected source and the properties of the chosen one, and asks again
 * every second while the page is visible. A load fills `state` through loadReal or loadMock, then
 * sets the badge and redraws. Changing the source or the device clears `loading` and starts a new
 * load at once, and the answer of the load it replaces is dropped by its signal.
 */
import '../client/page.ts';
import { html } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { EngineDevice, EngineProperty } from '#contracts/capability';
import { clockSeconds, failureText, latest, mount, orDash, pageState, type Reply, statusTag } from '#kit';
import { $, badge } from '../client/index.ts';
import { readSimulated } from '../data/station/devices.ts';
import { listDevices, readProperties } from './capabilities.ts';

type Device = Pick<EngineDevice, 'deviceCode' | 'deviceName' | 'online'>;
/**
 * Simulated values bring only a code and a value, so name, unit and the rest may be absent.
 */
type Value = Pick<EngineProperty, 'code' | 'value'> & Partial<EngineProperty>;

const SAMPLE_MS = 1000;

const state = { devices: [] as Device[], chosen: '', values: [] as Value[], loading: false, fault: '' };
/**
 * Gives each load its own signal; the code relies on the earlier signal being aborted by then.
 */
const newest = latest();
const source = $<HTMLSelectElement>('source');
const redraw = mount($('live'), draw);

source.addEventListener('change', () => {
  Object.assign(state, { devices: [], chosen: '', values: [], loading: false, fault: '' });
  redraw();
  void load();
});
setInterval(load, SAMPLE_MS);
void load();

/** A source that needs longer than a second is not asked again before it has answered. */
async function load(): Promise<void> {
  // This has to come before newest(), or the timer would cancel a slow read each second and no
  // answer could ever arrive.
  if (state.loading || document.hidden) return;
  const signal = newest();
  state.loading = true;
  const failed = await (source.value === 'mock' ? loadMock(signal) : loadReal(signal));
  // A replaced load leaves before it touches `loading`, which by now belongs to its successor.
  if (signal.aborted) return;
  state.loading = false;
  state.fault = failed ? failureText(failed, '读取失败') : '';
  const fault = state.devices.length ? `失败：${state.fault}` : '读取失败'; // without devices the reason stands below
  badge(failed ? fault : `实时 · ${clockSeconds()}`, failed ? 'bad' : 'ok');
  redraw();
}

/**
 * Undefined means that no failure was met, which includes a load that was cut short; the caller
 * checks the signal for that.
 */
type Failed = Reply<unknown> | undefined;

async function loadReal(signal: AbortSignal): Promise<Failed> {
  const list = await listDevices(signal);
  if (!list.ok) return list;
  if (signal.aborted) return;
  takeDevices(list.data.devices);
  const { chosen } = state;
  if (!chosen) return;
  // The device list is already in the state here, so if this read fails the list stays and the
  // badge tells the reason.
  const read = await readProperties(chosen, signal);
  if (!read.ok) return read;
  // The user may have chosen another device during the read, and these values must not appear
  // under it.
  if (!signal.aborted && chosen === state.chosen) state.values = read.data.properties;
}

async function loadMock(signal: AbortSignal): Promise<Failed> {
  const reply = await readSimulated(signal);
  if (!reply.ok) return reply;
  if (signal.aborted) return;
  takeDevices(reply.data.devices);
  const device = reply.data.devices.find(({ deviceCode }) => deviceCode === state.chosen);
  // Simulated devices carry their properties with them, so one call is enough: `{ temp: 21 }`
  // becomes a row with code temp and value 21.
  state.values = Object.entries(device?.props ?? {}).map(([code, value]) => ({ code, value }));
}

function takeDevices(devices: Device[]): void {
  state.devices = devices;
  // The choice survives as long as its device is listed. If C was chosen and only A and B come
  // back, A is chosen; an empty list leaves none.
  if (!devices.some(({ deviceCode }) => deviceCode === state.chosen)) state.chosen = devices[0]?.deviceCode ?? '';
}

function choose(deviceCode: string): void {
  // Clearing `loading` lets the load below start even though another is still under way.
  Object.assign(state, { chosen: deviceCode, values: [], loading: false });
  redraw();
  void load();
}

function draw() {
  const { devices, fault } = state;
  if (!devices.length && fault) {
    const more = source.value === 'real' ? html`在<a href="cap.html">能力调测</a>里填一次数据 KEY，这里就能用。` : '';
    return pageState({ state: 'failed', text: fault, more, act: load });
  }
  if (!devices.length) return pageState(state.loading ? { state: 'loading' } : { state: 'empty', text: '没有设备' });
  return html`
    <div class="live">
      <section class="card devices" aria-label="设备">${repeat(devices, ({ deviceCode }) => deviceCode, entry)}</section>
      <section class="card">${values()}</section>
    </div>`;
}

function entry({ deviceCode, deviceName, online }: Device) {
  return html`<button type="button" class="quiet" aria-pressed=${deviceCode === state.chosen}
    @click=${() => choose(deviceCode)}>
    <span class="cut">${deviceName || deviceCode}</span>
    ${online ? statusTag('ok', '在线') : statusTag('warn', '离线')}
    <code>${deviceCode}</code>
  </button>`;
}

function values() {
  if (!state.values.length)
    return pageState(state.loading ? { state: 'loading' } : { state: 'empty', text: '没有属性' });
  return html`<table aria-label="属性">
    <thead><tr><th>属性</th><th>代码</th><th>当前值</th></tr></thead>
    <tbody>${repeat(state.values, ({ code }) => code, row)}</tbody>
  </table>`;
}

function row({ code, name, value, unit, enumItems }: Value) {
  // A value with a matching enum item is shown by that item's name: 1 with `{ value: 1, name: 'On'
  // }` reads On. The comparison is strict, so the text "1" would stay as it is.
  const meaning = enumItems?.find((item) => item.value === value)?.name;
  return html`<tr>
    <td>${name || code}</td>
    <td class="code">${code}</td>
    <td class="value">${orDash(meaning ?? value)}${unit ? ` ${unit}` : ''}</td>
  </tr>`;
}
