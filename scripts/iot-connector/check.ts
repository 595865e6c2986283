/*
 * Takes a connector through health, catalogue, topology, thing models, one sample device and its
 * history, and prints what each step gave. checkPlatform sets the order and passes the devices of
 * the first catalogue on to showSample, which has findSample choose one. Errors of single sample
 * devices are printed and passed over; any other error goes up to the caller and ends the check.
 * The verdict rests on health, devices and models, not on the sample or its history.
 */
import { describeError } from '#common';
import type {
  ConnectorModules,
  Place,
  PlatformCatalog,
  PlatformDevice,
  PlatformDriver,
  PlatformProperties,
} from './modules.ts';

/**
 * All output goes through this function because the caller masks the token in it; writing to the
 * console directly would go round that.
 */
type Print = (line: string) => void;

const TIMEOUT_MS = 15_000;
/**
 * Has to outlast the steps between the two catalogue calls, or the second would not measure the
 * cache.
 */
const CATALOG_KEPT_MS = 300_000;
const CONCURRENCY = 6;
const TOPOLOGY = '/meta/v2/catalog/detail';
const TOPOLOGY_KEPT_MS = 600_000;
/** Where a device with lively values is likely. */
const PREFERRED = { locationCode: 'STA', systemCode: 'AFC' };
/**
 * Each try is a request to the platform, so the search stops after a few devices, even if none had
 * values.
 */
const TRIED = 5;
const SHOWN = 3;

/** The platform's data change, so little is demanded of them; the rest is measured and printed. */
export async function checkPlatform(
  connector: ConnectorModules,
  { base, token }: { base: string; token: string },
  print: Print,
): Promise<boolean> {
  const driver = connector.createIotPlatformDriver({
    base,
    token,
    timeoutMs: TIMEOUT_MS,
    cacheTtlMs: CATALOG_KEPT_MS,
    concurrency: CONCURRENCY,
  });
  const client = connector.createPlatformClient({ base, token, timeoutMs: TIMEOUT_MS });
  const thingModel = connector.createThingModel({ client });
  print('== 物联平台连接器 live 检查 ==');
  print(`平台地址   ${driver.base}`);
  print('令牌       已从环境变量 IOT_TOKEN 读取（不回显）');

  // A false ok is printed and lowers the verdict, but the remaining steps still run and show what
  // does work.
  const { ok, status, elapsedMs, code, error } = await driver.health();
  print(`\n[探活] ok=${ok} status=${status} 耗时 ${elapsedMs}ms${ok ? '' : ` 错误=${code} ${error}`}`);

  const first = await timed(() => driver.catalog());
  // Fetched outside timed, so the topology does not add to the time given for the catalogue.
  const places = connector.expandCombos(await client.get(TOPOLOGY, { ttlMs: TOPOLOGY_KEPT_MS }));
  printCatalog(first.value, places, print);
  print(`  首次装配耗时 ${first.ms}ms`);

  const models = await thingModel.list();
  // The map holds a list per code: lists of 2 and 3 entries make 5 rows under 2 codes.
  const rows = [...models.values()].reduce((sum, list) => sum + list.length, 0);
  print(`  物模型 ${rows} 条 / ${models.size} 个 code`);

  await showSample(driver, first.value.devices, print);
  const again = await timed(() => driver.catalog());
  print(`\n[缓存] 第二次 catalog ${again.ms}ms（首次 ${first.ms}ms）`);

  // Partial results, warnings and a missing sample do not count here; they can occur on a platform
  // that works.
  const passed = ok && first.value.count > 0 && rows > 0;
  print(`\n结果：${passed ? '通过' : '未通过'}（判定：health.ok / devices>0 / models>0）`);
  return passed;
}

async function timed<T>(work: () => Promise<T>): Promise<{ value: T; ms: number }> {
  const start = performance.now();
  const value = await work();
  return { value, ms: Math.round(performance.now() - start) };
}

/** The topology names every system that there is; only some of them have devices. */
function printCatalog(
  { devices, count, online, partial, warnings }: PlatformCatalog,
  places: Place[],
  print: Print,
): void {
  // Parts are joined as JSON and not simply strung together, so that A with BC and AB with C
  // remain two places. As texts they can also be compared by the Set, which would take two arrays
  // for different.
  const distinct = (list: Place[], ...parts: (keyof Place)[]) =>
    new Set(list.map((place) => JSON.stringify(parts.map((part) => place[part])))).size;
  const projects = distinct(places, 'projectCode');
  // A station counts together with its project: STA in PJ01 and in PJ02 makes two stations,
  // whereas AFC in both is one system.
  const stations = distinct(places, 'projectCode', 'locationCode');
  const systems = distinct(places, 'systemCode');
  const found = devices.filter(({ deviceId }) => deviceId).length;
  // An empty catalogue would divide by zero and print NaN. With 3 of 4 devices found the rate is
  // 75.0.
  const rate = count ? ((found * 100) / count).toFixed(1) : '0.0';
  const withDevices = distinct(devices, 'projectCode', 'locationCode', 'systemCode');
  print('\n[目录]');
  print(`  拓扑：项目 ${projects} / 车站 ${stations} / 系统 ${systems} / 组合 ${places.length}`);
  print(`  设备 ${count} 台；对上实例主键 ${found} 台（${rate}%）；status=ONLINE ${online} 台`);
  print(`  有设备的组合 ${withDevices} 个；partial=${partial} warnings=${warnings.length}`);
  for (const { combo, error } of warnings.slice(0, 5)) print(`    ! ${combo}: ${error}`);
}

interface Sample {
  device: PlatformDevice;
  properties: PlatformProperties;
}

async function showSample(driver: PlatformDriver, devices: PlatformDevice[], print: Print): Promise<void> {
  // Runs before the heading is printed, so the lines about failed tries stand above it.
  const sample = await findSample(driver, devices, print);
  print('\n[样本设备]');
  if (!sample) return print('  没有可取的样本设备（目录里没有带 deviceId 的设备）');
  const { device, properties } = sample;
  const { total, translated, deviceId, profileId, profileVersion, items } = properties;
  const profile = profileId ? ` profile ${profileId}@${profileVersion}` : ' 物模型未选中';
  print(`  ${device.key}  deviceId=${deviceId}  code=${device.code}  name=${device.name}`);
  print(`  属性 total=${total} translated=${translated}${profile}`);
  for (const { key, label, value, unit = '', category, known } of items.slice(0, SHOWN)) {
    print(`    - key=${key} label=${label} value=${value} ${unit} [${category}] known=${known}`);
  }
  if (items.length > SHOWN) print(`    …… 另 ${items.length - SHOWN} 条`);

  print('\n[历史 24h]');
  // The history is asked for the first property only, as one is enough to show that the way there
  // works.
  const [property] = items;
  if (!property) return print('  样本设备没有属性，跳历史');
  const history = await driver.history(device.key, property.key, { hours: 24, page: 1, pageSize: 200 });
  const { items: points, hasMore, capped } = history;
  const told = `${points.length} 条（hasMore=${hasMore} capped=${capped}）`;
  print(`  ${history.deviceKey} 属性 ${history.property}: ${told}`);
  if (!points.length) print('  平台当前没有历史点位：显示「暂无数据」是真实状态，不造数据');
}

/** The first device that has values, else the first that could be read. */
async function findSample(driver: PlatformDriver, devices: PlatformDevice[], print: Print): Promise<Sample | null> {
  const { locationCode, systemCode } = PREFERRED;
  const preferred = devices.filter(
    (device) => device.locationCode === locationCode && device.systemCode === systemCode,
  );
  let sample: Sample | null = null;
  // The cut comes before the test for a deviceId, so devices without one use up tries as well. If
  // the preferred place has no devices, the whole catalogue is drawn on.
  for (const device of (preferred.length ? preferred : devices).slice(0, TRIED)) {
    if (!device.deviceId) continue;
    try {
      const properties = await driver.properties(device.key);
      if (properties.total > 0) return { device, properties };
      // Keeps the earliest device that answered without values, while the search goes on for one
      // that has some.
      sample ??= { device, properties };
    } catch (error) {
      // One device that cannot be read must not end the search, so its error is printed and the
      // next one is tried.
      print(`  样本试取失败 ${device.key}：${(error as { code?: string }).code} ${describeError(error)}`);
    }
  }
  return sample;
}
