import { describeError } from '#common';
import { endOnSignal, outliveFaults } from '#server';
import { SERVICE, VERSION } from './about.ts';
import { createMarket } from './service.ts';
import { readSettings } from './settings.ts';
import { ensureRoot } from './store.ts';
import { ensureBuiltins } from './users.ts';

const settings = readSettings(process.env);
const { host, port, dataRoot } = settings;
if (!settings.token) console.warn('[market] 未设置 MARKET_TOKEN —— 上传/下架接口将返回 503（fail-closed）');
const market = createMarket(settings);
await ensureRoot(dataRoot);
await seedAccounts();

const running = await market.listen({ host, port });
outliveFaults('market');
endOnSignal(running, (signal) => console.log(`[market] 收到 ${signal}，关闭`));
console.log(`[market] ${SERVICE} v${VERSION} 环境=${settings.environmentId} 监听 http://${host}:${port}/market/`);
console.log(`[market] 数据目录 ${dataRoot}`);

async function seedAccounts(): Promise<void> {
  const { ops, admin } = settings;
  const seeds = { opsUser: ops.user, opsPass: ops.pass, adminUser: admin.user, adminPass: admin.pass };
  try {
    const { created } = await ensureBuiltins(dataRoot, seeds);
    const names = created.map(({ username, role }) => `${username}(${role})`).join('、');
    if (names) console.log(`[market] 内置账号已创建：${names}（初始密码见 .env，仅首次种子）`);
  } catch (error) {
    console.error(`[market] 内置账号种子失败：${describeError(error)}`);
    process.exit(1);
  }
}
