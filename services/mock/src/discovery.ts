import fs from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { codeRoot } from '#common';
import { isRoute, type RouteSpec } from '#server';

const ROUTES = path.join(import.meta.dirname, 'routes');
const DATA_SERVICE_ROUTES = path.join(codeRoot, 'services/data/src/routes');
const SIMULATOR = path.join(codeRoot, 'services/sim/src/host.ts');

/** Left to the data asset service where one is configured. */
const DATA_OWNED = new Set(['approvals', 'audit', 'cap', 'dataauth', 'grants']);
/** Written for the data asset service; the gateway serves them itself while there is none. */
const MOVED_TO_DATA = ['catalog', 'connectors', 'real'];

interface RouteModule {
  routes?: unknown;
}

/** Every route of the gateway, in the order in which equal ones win. `dataBase` is empty without a data service. */
export async function discoverRoutes(dataBase: string): Promise<RouteSpec[]> {
  const routes = await ownRoutes(dataBase);
  if (!dataBase) routes.push(...(await dataServiceRoutes()));
  const simulated = await simulatorRoutes();
  if (simulated) routes.push(...simulated);
  console.log(
    simulated
      ? '[davudov-mock] 已加载模拟接入端（假业务系统；生产不加载）'
      : '[davudov-mock] 模拟接入端未安装或已关闭（生产模式）',
  );
  return routes;
}

async function ownRoutes(dataBase: string): Promise<RouteSpec[]> {
  const taken: string[] = [];
  for (const file of fs
    .readdirSync(ROUTES)
    .filter((name) => name.endsWith('.ts'))
    .sort()) {
    if (dataBase && DATA_OWNED.has(path.parse(file).name)) {
      console.log(`[davudov-mock] 跳过 ${file}（已由数据资产服务接管：${dataBase}）`);
    } else taken.push(file);
  }
  const modules = await Promise.all(taken.map((file) => load<RouteModule>(path.join(ROUTES, file))));
  return modules.flatMap((module, index) => {
    const routes = Array.isArray(module.routes) ? module.routes : [];
    if (!routes.every(isRoute)) throw new Error(`route module ${taken[index]} exported an invalid route`);
    return routes;
  });
}

async function dataServiceRoutes(): Promise<RouteSpec[]> {
  const files = MOVED_TO_DATA.map((name) => path.join(DATA_SERVICE_ROUTES, `${name}.ts`)).filter(fs.existsSync);
  const modules = await Promise.all(files.map((file) => load<RouteModule>(file)));
  return modules.flatMap(({ routes }) => (Array.isArray(routes) ? routes.filter(isRoute) : []));
}

interface Simulator {
  simEnabled(): boolean;
  loadSimRoutes(): RouteSpec[] | Promise<RouteSpec[]>;
}

/** The simulated business systems of a developer's machine; installs for production have none. */
async function simulatorRoutes(): Promise<RouteSpec[] | null> {
  const simulator = await load<Simulator>(SIMULATOR).catch(() => null);
  return simulator?.simEnabled() ? simulator.loadSimRoutes() : null;
}

function load<T>(file: string): Promise<T> {
  return import(pathToFileURL(file).href);
}
