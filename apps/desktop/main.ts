import { describeError } from '#common';
import { createHost, type Host } from './host.ts';
import { pageCalls, updateCalls } from './page-calls/index.ts';
import { createChromiumPlatform } from './platform/chromium.ts';
import type { HostPlatform } from './platform/host-platform.ts';
import { ownAddresses } from './start/addresses.ts';
import { boot } from './start/boot.ts';
import type { Log } from './start/children.ts';
import { claimBaseKey } from './start/data-key.ts';
import { setupUpdater } from './start/updates.ts';
import { isInstalling, type Updater } from './updater.ts';

/**
 * The desktop program: it hands over to a waiting update, starts the local gateway and the page server, and shows the
 * pages in one window.
 */
export async function startHost(platform: HostPlatform, log: Log): Promise<void> {
  const host = createHost(platform, log);
  const { args, userDataDir } = host.settings;
  // While the program is being replaced, a second click would find half of it.
  if (!args.includes('--updated') && isInstalling(userDataDir)) process.exit(0);
  const updater = await setupUpdater(host);
  Object.assign(host.calls, updateCalls(updater, host.appVersion));
  if (await handsOver(updater, log)) process.exit(0);
  // Only now: a new version is started with the settings that this one was given, and finds the network by itself.
  await platform.joinNetwork(ownAddresses()).catch((fault) => log('系统网络设置读取失败：', describeError(fault)));
  await claimBaseKey(log).catch((fault) => log('领取环境开发 KEY 失败（按未配置启动）:', describeError(fault)));
  Object.assign(host.calls, pageCalls(host));
  let isOpen = false;
  if (!(await platform.claim(userDataDir, () => void (isOpen && host.shell.showWindow())))) process.exit(0);
  host.markRunning();
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => host.quit());
  const isUp = await boot(host);
  if (updater) beginUpdates(updater, host, isUp);
  if (!host.isQuitting()) await openClient(host);
  isOpen = true;
}

/** Whether the process that installs a waiting update has been started. This program then has to go. */
async function handsOver(updater: Updater | null, log: Log): Promise<boolean> {
  try {
    if (!(await updater?.handleStartup())?.handled) return false;
    log('检测到待安装更新，交给安装器后退出当前进程');
    return true;
  } catch (fault) {
    log('处理待安装更新失败（继续正常启动）：', describeError(fault));
    return false;
  }
}

function beginUpdates(updater: Updater, { settings, log }: Host, isUp: boolean): void {
  try {
    if (isUp) updater.markHealthyFromArgv(settings.args);
  } catch (fault) {
    log('写更新健康标记失败：', describeError(fault));
  }
  try {
    updater.start();
  } catch (fault) {
    log('启动更新调度失败：', describeError(fault));
  }
}

async function openClient({ shell, settings, log }: Host): Promise<void> {
  const hidden = settings.args.includes('--hidden');
  const tray = shell.createTray();
  if (hidden) await tray; // else the window comes first: some systems take seconds for the icon
  await shell.createWindow({ hidden });
  if (hidden) log('以隐藏模式启动（开机自启）');
}

if (import.meta.main) {
  const log: Log = (...words) => console.log('[davudov]', ...words);
  // One page call or one timer that fails must not end the client and all that runs in it.
  for (const event of ['uncaughtException', 'unhandledRejection'])
    process.on(event, (fault) => log('未处理的异常：', fault));
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {}); // nobody reads them
  const platform = createChromiumPlatform();
  try {
    await startHost(platform, log);
  } catch (fault) {
    log('启动失败：', describeError(fault));
    await platform.showMessage({ kind: 'error', title: 'Tarnello 启动失败', text: describeError(fault) });
    process.exit(1);
  }
}
