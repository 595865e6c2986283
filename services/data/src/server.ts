import { describeError, keepFileLock } from '#common';
import { runService } from '#server';
import { loadBuiltinConnectors } from './connectors/builtin.ts';
import { createDataService } from './service.ts';
import { readSettings } from './settings.ts';

/** Engine and connectors have eight seconds for a write. Broken off, it would be carried out and told as a failure. */
const LONGEST_WRITE_MS = 10_000;

const settings = readSettings(process.env);
const { host, port, auditFile, allowedOrigins } = settings;
const service = createDataService(settings);
const { audit } = service.parts;

claimLog();
audit.load();
await loadBuiltinConnectors();

const onSignal = (signal: string) => console.log(`[davudov-data] 收到 ${signal}，退出`);
await runService(service, { host, port, name: 'data', patienceMs: LONGEST_WRITE_MS, onSignal });

const administration = settings.adminToken ? '已开启' : '关闭（未配 DATA_ADMIN_TOKEN）';
for (const line of [
  `${settings.version} 环境=${settings.environmentId} 监听 http://${host}:${port}`,
  `能力表=${settings.capabilityFile}`,
  `访问日志=${settings.accessLog}`,
  `管理面=${administration}  允许跨源=${allowedOrigins.join(',') || '无'}`,
])
  console.log(`[davudov-data] ${line}`);

/** Two services over one audit log would each go on with the other's chain, and it would look forged. */
function claimLog(): void {
  let isAlone = true;
  try {
    isAlone = keepFileLock(auditFile);
    if (isAlone) audit.enterNoted();
  } catch (error) {
    console.warn(`[data/audit] 审计日志不可写（服务照常启动）: ${describeError(error)}`);
  }
  if (isAlone) return;
  console.error(`[davudov-data] 已有另一个数据资产服务在使用 ${auditFile}`);
  process.exit(1);
}
