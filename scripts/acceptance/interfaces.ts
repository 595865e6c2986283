/*
 * Looks first at the ground the acceptance stands on, then at the capability calls themselves. The
 * first step stores a key for each demo app in the lab's shared map, and `invoke` sends these from
 * then on, so it has to run before calls that should carry a key. The second step stops early with
 * pending items if the gateway has no capability list.
 */
import { cutUnits, recordsIn } from '#common';
import { succeeded } from '../lib/ask.ts';
import { DEMO_APPS, DEVICE, type Lab, READ } from './lab.ts';

/** What the other sections need: the engine, the device, and a key for each demo app. */
export async function checkSurroundings({ ask, keys, record }: Lab): Promise<void> {
  const health = await ask('GET', '/real/health');
  const { reachable, devices, onlineDevices } = health.json?.data ?? {};
  const isUp = succeeded(health) && reachable === true;
  const told = isUp
    ? `devices=${devices} online=${onlineDevices}`
    : `status=${health.status} ${cutUnits(health.text, 80)}`;
  record('ENV-01', 'Engine 可达', isUp, told);

  const list = await ask('GET', '/real/devices?props=0');
  const isThere = recordsIn(list.json?.data?.devices).some(({ deviceCode }) => deviceCode === DEVICE);
  record('ENV-02', `设备 ${DEVICE} 存在`, succeeded(list) && isThere);

  for (const appId of DEMO_APPS) {
    const { status, json } = await ask('POST', `/dataauth/devkey?appId=${appId}`);
    // Only a 201 with a key counts. An app left out of the map isn't barred from later calls:
    // `invoke` then names it by `x-app-id` instead.
    if (status === 201 && json?.data?.key) keys.set(appId, json.data.key);
  }
  const [taken, all] = [keys.size, DEMO_APPS.length];
  record('AUTH-01', `领取开发 KEY（${all} 个应用）`, taken === all, `${taken}/${all}`);
}

/**
 * The order matters: the index plus 2 gives the item's id, so the first title becomes A-02 and the
 * seventh A-08, matching the ids recorded below.
 */
const WAITING = ['列设备', '读属性', '读属性可过滤', '读特性', '读运维状态', '未知能力', '未知设备'];

export async function checkInterfaces({ ask, invoke, record }: Lab): Promise<void> {
  const list = await ask('GET', '/cap/list');
  if (list.status === 404) {
    record('A-01', '能力清单', 'pending', '/cap/list 未实现（S1）');
    for (const [index, title] of WAITING.entries()) record(`A-0${index + 2}`, title, 'pending', '等 S1');
    return;
  }
  const count = recordsIn(list.json?.data?.capabilities).length;
  record('A-01', '能力清单', count >= 5, `count=${count}`);

  const device = { deviceCode: DEVICE };
  const call = (capabilityId: string, params?: object) => invoke('demo-app', capabilityId, params);
  const devices = await call('device.list');
  record('A-02', '列设备', hasSome(devices, 'devices'), `status=${devices.status}`);
  const all = await call(READ, device);
  record('A-03', '读属性', hasSome(all, 'properties'), `props=${recordsIn(all.json?.data?.properties).length}`);
  const two = await call(READ, { ...device, codes: ['APumpStatus', 'BPumpStatus'] });
  // Exactly two must come back for the two codes asked; a reply that ignored the filter and held
  // more would fail, as would one that lacked a code.
  record('A-04', '读属性可过滤', succeeded(two) && recordsIn(two.json.data?.properties).length === 2);
  const attributes = await call('device.get_attributes', device);
  const attrs = recordsIn(attributes.json?.data?.attributes).length;
  record('A-05', '读特性', succeeded(attributes) && attrs > 0, `attrs=${attrs}`);
  const state = await call('device.get_operation_status', device);
  record('A-06', '读运维状态', succeeded(state), `online=${state.json?.data?.state?.online}`);

  const refusals = [
    ['A-07', '未知能力不伪成功', await call('not.exist')],
    ['A-08', '未知设备不伪成功', await call(READ, { deviceCode: 'NOT-EXIST-XXX' })],
  ] as const;
  for (const [id, title, reply] of refusals) {
    // Status and body must both say no: an error wrapped in a 200 fails, and so does a 404 whose
    // body claims success.
    record(id, title, reply.status >= 400 && !succeeded(reply), `status=${reply.status}`);
  }
}

/**
 * An empty list counts as failure, even if the call itself succeeded.
 */
function hasSome(reply: Awaited<ReturnType<Lab['invoke']>>, list: string): boolean {
  return succeeded(reply) && recordsIn(reply.json.data?.[list]).length > 0;
}
