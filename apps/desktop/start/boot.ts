import { once } from 'node:events';
import { connect } from 'node:net';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { codeRoot, holdsWithin, isPortFree, runChild } from '#common';
import type { Host } from '../host.ts';
import { DEFAULT_HEALTH_TIMEOUT_MS } from '../updater.ts';
import { gatewayEnvironment, pagesEnvironment } from './environments.ts';

const PORT_LIMIT_MS = 20_000;
const PORT_PAUSE_MS = 350;
const FREE_LIMIT_MS = 10_000;

/**
 * Starts the local gateway and the page server. True when both answer. Whoever else listens at one of their ports could
 * be the client of another user of this machine, and would be taken for them: then this program ends.
 */
export async function boot(host: Host): Promise<boolean> {
  const { settings, children, workbench, log } = host;
  const { gatewayPort, pagesPort } = settings;
  const free = await Promise.all([gatewayPort, pagesPort].map(becomesFree));
  if (free.includes(false)) {
    await tellFailure(host, ...(free as [boolean, boolean]));
    await host.quit();
    return false; // somebody else may be ending this program already
  }
  if (!settings.packaged) await buildPages(log);
  children.start('services/mock/src/server.ts', [], gatewayEnvironment(settings));
  children.start('scripts/serve-web.ts', [String(pagesPort)], pagesEnvironment(settings));
  workbench.startDshWeb();
  // A version's first start is its slowest, and whoever installed it waits this long before taking it back.
  const limitMs = settings.args.includes('--health-token') ? DEFAULT_HEALTH_TIMEOUT_MS : PORT_LIMIT_MS;
  const mock = await waitPort(gatewayPort, limitMs);
  const web = await waitPort(pagesPort, limitMs);
  log('mock=', mock, 'web=', web);
  if (mock && web) return true;
  await tellFailure(host, mock, web);
  return false;
}

/** Seconds, as a rule; a machine that has just been signed in to is slow. */
const BUILD_LIMIT_MS = 5 * 60_000;

/** A working copy may have been renewed since its last start, which at sign-in nobody makes by hand. */
async function buildPages(log: Host['log']): Promise<void> {
  const script = path.join(codeRoot, 'scripts/build-pages.ts');
  const { ok, stderr, timedOut } = await runChild(process.execPath, [script], { timeoutMs: BUILD_LIMIT_MS });
  if (!ok) log('页面没有重新构建：', timedOut ? '用时太长' : stderr.trim());
}

/** A client that has just been closed, or updated, takes a moment to end. */
const becomesFree = (port: number) => holdsWithin(FREE_LIMIT_MS, PORT_PAUSE_MS, () => isPortFree(port));

function tellFailure({ settings, platform, log }: Host, mock: boolean, web: boolean): Promise<void> {
  const title = 'Tarnello 启动失败';
  const text = `本地服务未就绪（mock=${mock} web=${web}）。\n请检查端口 ${settings.gatewayPort}/${settings.pagesPort} 是否被占用。`;
  log(`${title}：${text}`); // not every system has boxes
  return platform.showMessage({ kind: 'error', title, text });
}

/** Whether something answers at a port of this machine, or does so before the limit. */
export async function waitPort(port: number, limitMs = PORT_LIMIT_MS): Promise<boolean> {
  for (const since = Date.now(); !(await answers(port)); await wait(PORT_PAUSE_MS)) {
    if (Date.now() - since > limitMs) return false;
  }
  return true;
}

async function answers(port: number): Promise<boolean> {
  try {
    const socket = connect(port, '127.0.0.1');
    await once(socket, 'connect');
    socket.destroy();
    return true;
  } catch {
    return false;
  }
}
