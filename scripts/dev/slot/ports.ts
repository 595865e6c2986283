import { isPortFree, runChild } from '#common';
import { listeners } from '../../lib/ports.ts';

/** Where an installed client listens, always. */
export const CLIENT_PORTS = [18_080, 18_090];

export function portFree(port: number): Promise<boolean> {
  return isPortFree(port);
}

export async function busyPorts(ports: number[]): Promise<number[]> {
  const free = await Promise.all(ports.map(portFree));
  return ports.filter((_, i) => !free[i]);
}

let listing: Promise<Map<number, number>> | undefined;

/** Which process listens on which port. Asked once in a run, for it may take a system command. */
export function listeningPorts(): Promise<Map<number, number>> {
  listing ??= listeners();
  return listing;
}

/** Who holds a port, as people are told; empty when the system doesn't tell. */
export async function portOwner(port: number): Promise<string> {
  const pid = (await listeningPorts()).get(port);
  if (!pid) return '';
  if (process.platform !== 'win32') return `PID ${pid}`;
  const { stdout } = await runChild('tasklist', ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH']);
  return `PID ${pid} (${/^"([^"]+)",/.exec(stdout.trim())?.[1] ?? '?'})`;
}

/** Asks the ports themselves, because not every system tells who listens. */
export async function installedClientRunning(): Promise<boolean> {
  return (await busyPorts(CLIENT_PORTS)).length > 0;
}
