import { once } from 'node:events';
import { connect } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import type { Host } from '../host.ts';
import { gatewayEnvironment, pagesEnvironment } from './environments.ts';

const PORT_LIMIT_MS = 20_000;
const PORT_PAUSE_MS = 350;

/** Starts the local gateway and the page server. True when both answer. */
export async function boot({ settings, children, workbench, platform, log }: Host): Promise<boolean> {
  const { gatewayPort, pagesPort } = settings;
  children.start('services/mock/src/server.ts', [], gatewayEnvironment(settings));
  children.start('scripts/serve-web.ts', [String(pagesPort)], pagesEnvironment(settings));
  workbench.startDshWeb();
  const mock = await waitPort(gatewayPort);
  const web = await waitPort(pagesPort);
  log('mock=', mock, 'web=', web);
  if (mock && web) return true;
  await platform.showMessage({
    kind: 'error',
    title: 'Tarnello 启动失败',
    text: `本地服务未就绪（mock=${mock} web=${web}）。\n请检查端口 ${gatewayPort}/${pagesPort} 是否被占用。`,
  });
  return false;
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
