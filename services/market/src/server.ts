/*
 * Starts the market process from its environment settings. The steps build on one another: the
 * market is created, the data folder is made, the lock on it is taken, the built-in accounts are
 * seeded, and then the service runs. The upkeep of review environments begins last.
 */
import path from 'node:path';
import { describeError, keepFileLock } from '#common';
import { runService } from '#server';
import { originWarning } from './apps/delivery/origin.ts';
import { keepUpReviewEnvs } from './apps/staging/keep-up.ts';
import { createMarket } from './service.ts';
import { readSettings, SERVICE, VERSION } from './settings.ts';
import { ensureRoot } from './store.ts';
import { ensureBuiltins, isValidPassword } from './users.ts';

const settings = readSettings(process.env);
const { host, port, dataRoot } = settings;
const market = await orEnd('', () => createMarket(settings));
await ensureRoot(dataRoot);
// The lock lies inside the data folder, so ensureRoot must come first. It must be held before
// accounts are seeded, or two processes could write to the same folder.
if (!keepFileLock(path.join(dataRoot, 'service'))) {
  console.error(`[market] 已有另一个应用市场在使用 ${dataRoot}`);
  process.exit(1);
}
await orEnd('内置账号种子失败：', seedAccounts);

const onSignal = (signal: string) => console.log(`[market] 收到 ${signal}，关闭`);
await runService(market, { host, port, name: 'market', onSignal });
console.log(`[market] ${SERVICE} v${VERSION} 环境=${settings.environmentId} 监听 http://${host}:${port}/market/`);
console.log(`[market] 数据目录 ${dataRoot}`);
const warning = originWarning(settings);
if (warning) console.warn(`[market] ${warning}`);
// Not awaited, so the start doesn't wait for it to finish.
void keepUpReviewEnvs(market.parts);

async function seedAccounts(): Promise<void> {
  const { ops, admin } = settings;
  const seeds = { opsUser: ops.user, opsPass: ops.pass, adminUser: admin.user, adminPass: admin.pass };
  // An empty password gets no warning. One that is too short is reported, but the start goes on
  // and the seeds are passed along unchanged.
  for (const { user, pass } of [ops, admin])
    if (pass && !isValidPassword(pass)) console.warn(`[market] 内置账号 ${user} 的初始密码不足 8 位，不会用来创建账号`);
  const { created, taken } = await ensureBuiltins(dataRoot, seeds);
  const names = created.map(({ username, role }) => `${username}(${role})`).join('、');
  if (names) console.log(`[market] 内置账号已创建：${names}（初始密码见 .env，仅首次种子）`);
  // Such a name belongs to a registered account, which is left as it is; the operator is asked to
  // configure another.
  for (const username of taken)
    console.warn(
      `[market] 内置账号 ${username} 未创建：已有同名的注册账号，请换一个 MARKET_OPS_USER / MARKET_ADMIN_USER`,
    );
}

/** Ends the process with the reason where the market could only start by halves. */
async function orEnd<T>(what: string, step: () => Promise<T> | T): Promise<T> {
  try {
    // The await inside the try catches both a step that throws at once and a promise that rejects
    // later. Since process.exit doesn't return, callers can count on having a result.
    return await step();
  } catch (error) {
    console.error(`[market] ${what}${describeError(error)}`);
    process.exit(1);
  }
}
