import { holdsWithin, isPortFree } from '#common';

/** The first port from `first` on that nothing listens on and that belongs to no other environment. */
export async function findFreePort(first: number, count: number, takenPorts: number[]): Promise<number> {
  for (let port = first; port < first + count; port++) {
    if (!takenPorts.includes(port) && (await isPortFree(port))) return port;
  }
  throw new Error('no_free_port');
}

/** A back end whose keeper has just ended may need a moment to follow it. */
export async function waitUntilFree(port: number, limitMs = 3000): Promise<void> {
  if (await holdsWithin(limitMs, 20, () => isPortFree(port))) return;
  throw new Error(`port_in_use: 端口 ${port} 被其他程序占用`);
}
