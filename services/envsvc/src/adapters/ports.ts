import net from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';

/** The first port from `first` on that nothing listens on and that belongs to no other environment. */
export async function findFreePort(first: number, count: number, takenPorts: number[]): Promise<number> {
  for (let port = first; port < first + count; port++) {
    if (!takenPorts.includes(port) && (await isFree(port))) return port;
  }
  throw new Error('no_free_port');
}

/** A back end whose keeper has just ended may need a moment to follow it. */
export async function waitUntilFree(port: number, limitMs = 3000): Promise<void> {
  for (const since = Date.now(); !(await isFree(port)); await wait(20)) {
    if (Date.now() - since > limitMs) throw new Error(`port_in_use: 端口 ${port} 被其他程序占用`);
  }
}

function isFree(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const server = net.createServer();
    server.once('error', () => resolve(false));
    server.listen({ port, host: '127.0.0.1', exclusive: true }, () => server.close(() => resolve(true)));
  });
}
