/*
 * Builds the updater from the host's settings and the update configuration, and connects it to the
 * gateway, the window and the host's way of quitting. A failure on the way, from loading the
 * modules to `init`, is logged and gives null instead of ending the start.
 */
import { codeRoot, describeError } from '#common';
import { askService } from '#contracts/ask-service';
import { listSessions } from '#contracts/sessions';
import { resolveNode } from '#runtime';
import type { Host } from '../host.ts';
import type { Updater } from '../updater.ts';

const BUSY_LIMIT_MS = 1500;

/** The updater; null when it can't be had. The client then runs all the same, and is updated by hand. */
export async function setupUpdater(host: Host): Promise<Updater | null> {
  const { settings, shell, log } = host;
  try {
    // Imported here and not at the top, so that a module that fails to load ends in the catch
    // below.
    const [core, { createUpdater }] = await Promise.all([import('#runtime/update-core'), import('../updater.ts')]);
    const { config, rejected } = core.readUpdateConfig(codeRoot);
    for (const feed of rejected) log(core.refusalOf(feed));
    const updater = createUpdater({
      core,
      appVersion: host.appVersion(),
      packaged: settings.packaged,
      installDir: settings.installDir,
      userDataDir: settings.userDataDir,
      rootDir: codeRoot,
      config,
      rejected,
      runtimeExe: resolveNode(),
      isBusy: () => isGatewayBusy(settings.gateway),
      quit: () => void host.quit(),
      logger: log,
      emit: (status) => shell.window?.send('davudov:update-state', status),
    });
    await updater.init();
    return updater;
  } catch (fault) {
    log('更新器初始化失败（保留手动检查/下载外链）：', describeError(fault));
    return null;
  }
}

/** Whether a chat turn runs. */
async function isGatewayBusy(gateway: string): Promise<boolean> {
  const reply = await askService(gateway, listSessions, {}, { limit: 1 }, { timeoutMs: BUSY_LIMIT_MS });
  // A reply without data counts as not busy, so a silent gateway doesn't hold up an update.
  return reply.data?.hasRunning === true;
}
