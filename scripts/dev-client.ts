// Runs the desktop program from the working copy, beside an installed client.
// node scripts/run.mjs scripts/dev-client.ts [-MockPort <port>] [-WebPort <port>] [-KeepUserData]
import { spawn } from 'node:child_process';
import path from 'node:path';
import { codeRoot, installPath } from '#common';
import { buildPages } from './build-pages.ts';
import { listeningPorts, portFree } from './dev/slot/ports.ts';
import { readSwitches } from './lib/switches.ts';

const usual = { mockPort: '18180', webPort: '18190', keepUserData: false };
const { mockPort, webPort, keepUserData } = readSwitches(process.argv.slice(2), usual, refuse);
for (const port of [mockPort, webPort]) {
  if (await portFree(Number(port))) continue;
  const pid = (await listeningPorts()).get(Number(port)) ?? '?';
  refuse(`端口 ${port} 已被占用（PID ${pid}）；换 -MockPort/-WebPort，或先关掉占用的进程。`);
}
await buildPages();

if (!keepUserData) console.log(`[dev] userData：${installPath('var', 'dev-userdata')}（保留登录态）`);
const host = path.join(codeRoot, 'apps/desktop/main.ts');
console.log(`[dev] 源码：${path.dirname(host)}`);
console.log(`[dev] 页面：http://127.0.0.1:${webPort}/shell.html （Ctrl+R 刷新；主进程改动需重开）`);
console.log('[dev] 从托盘退出就结束（没有托盘时关掉窗口）；设 DAVUDOV_DSH_UI=1 会同时打开智能体运行时的网页工作台');

const env = {
  ...process.env,
  DAVUDOV_DEV: '1', // a user of its own, apart from the installed client's
  DAVUDOV_NODE: process.execPath,
  DAVUDOV_MOCK_PORT: mockPort,
  MOCK_PORT: mockPort,
  DAVUDOV_WEB_PORT: webPort,
  WEB_PORT: webPort,
};
const child = spawn(process.execPath, [host], { cwd: codeRoot, env, stdio: 'inherit' });
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => child.kill(signal));
child.on('exit', (code) => process.exit(code ?? 1));

function refuse(reason: string): never {
  console.error(`[dev] ${reason}`);
  process.exit(1);
}
