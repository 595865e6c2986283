/*
 * Starts the service: reads the settings, claims the data folder, loads the driver, listens, and
 * then brings back the environments that ran before. The lock comes before the driver and the
 * store, so a second process ends before it touches anything.
 */
import path from 'node:path';
import { keepFileLock } from '#common';
import { runService } from '#server';
import { loadDriver } from './adapters/index.ts';
import { createParts } from './parts.ts';
import { resumeAll, stopAll, watchDriver } from './resume.ts';
import { createEnvironmentService } from './service.ts';
import { readSettings, VERSION } from './settings.ts';

const LAST_MS = 2000;

const settings = readSettings(process.env);
const { host, port, data, hosts } = settings;
console.log(`[env] hosts=${hosts.map(({ id, executable }) => (executable ? id : `${id}:ro`)).join(',')}`);
// Each would start and stop the other's environments.
if (!keepFileLock(path.join(data, 'vms.json'))) {
  console.error(`[envsvc] 已有另一个环境服务在使用 ${data}`);
  process.exit(1);
}

const driver = loadDriver(process.env, data);
/**
 * What `detect` finds is spread last and overrides `available: true`; a driver without `detect`
 * counts as available.
 */
const adapterState = { available: true, note: driver.note, ...(await driver.detect?.()) };
const parts = createParts(settings, driver, adapterState);
const running = await runService(createEnvironmentService(parts), {
  host,
  port,
  name: 'envsvc',
  onSignal() {
    // Set before `stopAll`, so the process ends after two seconds even if a back end hangs.
    setTimeout(() => process.exit(0), LAST_MS);
    stopAll(parts);
  },
});

console.log(`[envsvc] v${VERSION} 驱动=${settings.driver} 监听 http://${host}:${running.port}/env/ 数据=${data}`);
if (!adapterState.available) {
  console.warn(`[envsvc] 警告：驱动 ${settings.driver} 不可用（${adapterState.error}），创建会返回 503`);
}
// Calls are answered already while this runs. The watch begins after the first round, also when
// that failed, so the two don't start environments side by side.
resumeAll(parts)
  .catch((error) => console.error('[envsvc] 环境没能全部重新启动', error))
  .then(() => watchDriver(parts));
