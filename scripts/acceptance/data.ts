/*
 * Asks the engine directly for one device's properties and uses them as the yardstick for what the
 * gateway hands to `demo-app`. The device's path in the catalog has to be found first, because the
 * property query carries it. The same engine values then serve the enum check and the check that
 * attributes and properties share no code. The collector is asked separately, over its own
 * address, for the time of its last heartbeat.
 */
import { fetchJson, recordsIn } from '#common';
import { DEVICE, type Lab, READ } from './lab.ts';

const HEARTBEAT_MS = 15_000;
const NEVER_MS = 1e9;

/** Compares what the engine says itself with what an app is given. */
export async function checkData(lab: Lab): Promise<void> {
  const { askEngine, invoke, record } = lab;
  const place = await placeOfDevice(lab);
  if (!place) return record('B-01', '与 Engine 值一致', false, 'Engine 目录取不到设备路径');

  const found = await askEngine('/engine/properties', { ...place, deviceCode: DEVICE });
  const own = recordsIn(found?.deviceProperties).flatMap(({ properties }) => recordsIn(properties));
  const given = await invoke('demo-app', READ, { deviceCode: DEVICE });
  if (given.status === 404) record('B-01', '与 Engine 值一致', 'pending', '等 S1');
  else {
    // Both sides are turned into strings, so a 1 from the engine agrees with a "1" from the
    // gateway.
    const values = new Map(recordsIn(given.json?.data?.properties).map(({ code, value }) => [code, String(value)]));
    // Codes the app was not given are left out, not counted as differences. Of 10 engine values
    // with 8 given and 1 unequal, 8 are compared, 1 differs and the item fails; with no code in
    // common it fails as well.
    const compared = own.filter(({ code }) => values.has(code));
    const differing = compared.filter(({ code, value }) => values.get(code) !== String(value)).length;
    const same = compared.length > 0 && differing === 0;
    record('B-01', '与 Engine 值一致', same, `比对 ${compared.length} 项，差异 ${differing}`);
  }

  await checkCollector(lab);
  // Only printed, never judged: a missing time becomes NaN, which is falsy and shows as `-`.
  const at = Number(own[0]?.occurredAtMs);
  const changed = at ? new Date(at).toLocaleString('zh-CN') : '-';
  console.log(`      · 属性值变化时间：${changed}（静态设备不刷新属正常）`);

  const names = recordsIn(own.find(({ code }) => code === 'APumpStatus')?.enumItems);
  const listed = names.map(({ value, name }) => `${value}=${name}`).join(',');
  const isNamed = names.some(({ name }) => name === '运行');
  record('B-03', '枚举含中文', isNamed, `enumItems=${listed}`);

  const attributes = await invoke('demo-app', 'device.get_attributes', { deviceCode: DEVICE });
  if (attributes.status === 404) return record('B-04', '特性与属性不混', 'pending', '等 S1');
  const codes = new Set(own.map(({ code }) => code));
  const both = recordsIn(attributes.json?.data?.attributes).filter(({ code }) => codes.has(code)).length;
  record('B-04', '特性与属性不混', both === 0, `交集 ${both}`);
}

/** The engine wants every level above a device named. */
async function placeOfDevice({ askEngine }: Lab): Promise<object | null> {
  const catalog = await askEngine('/engine/catalog', { deviceCode: DEVICE });
  // Each level is taken from the first entry of the one above it, so a subsystem that was found
  // implies the other three; the `!` marks below rest on that.
  const [project] = recordsIn(catalog?.projects);
  const [location] = recordsIn(project?.locations);
  const [system] = recordsIn(location?.systems);
  const [subSystem] = recordsIn(system?.subSystems);
  if (!subSystem) return null;
  return {
    projectCode: project!.code,
    locationCode: location!.code,
    systemCode: system!.code,
    subSystemCode: subSystem.code,
  };
}

/** A value that stays the same keeps its time, so only the collector's heartbeat tells whether values still arrive. */
async function checkCollector({ options, record }: Lab): Promise<void> {
  const { ok, json } = await fetchJson(`${options.collector}/Collector/GetRunStatus`, {
    timeoutMs: 5000 * options.patience,
  });
  if (!ok || !json) return record('B-02', '采集链活跃', false, '采集器 2117 不可达');
  const lastTime = String(json.engineStatus?.lastTime ?? '');
  const age = ageOf(lastTime);
  record('B-02', '采集链活跃（心跳<15s）', age < HEARTBEAT_MS, `Δ=${Math.round(age / 1000)}s last=${lastTime}`);
}

/** How long ago a local time such as `2026-01-31 08:05:09 042` was. */
export function ageOf(text: string, now = Date.now()): number {
  const [, day, time, ms] = /^(\d{4}-\d\d-\d\d) (\d\d:\d\d:\d\d) (\d{3})$/.exec(text) ?? [];
  // The text becomes `2026-01-31T08:05:09.042`, which without an offset is read as local time, so
  // this machine and the collector must share a time zone. Text that doesn't fit the pattern
  // yields an invalid date and thus the huge age, which fails the heartbeat limit.
  const at = Date.parse(`${day}T${time}.${ms}`);
  return Number.isNaN(at) ? NEVER_MS : now - at;
}
