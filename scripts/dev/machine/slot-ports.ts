/*
 * Tells the doctor whether a slot's ports are free and whether the installed client is running.
 * The port check leads each busy port back to its service and, where one is found, its owner. It
 * alone can warn or block; the client check is `ok` either way and only informs.
 */
import { busyPorts, CLIENT_PORTS, installedClientRunning, portOwner } from '../slot/ports.ts';
import { ALL_SERVICES, SERVICES } from '../slot/services.ts';
import { SLOTS } from '../slot/slots.ts';
import type { DoctorCheck } from './check.ts';
import { installedClient } from './runtimes.ts';
import { versionIn } from './versions.ts';

export async function checkPorts(slot: number): Promise<DoctorCheck> {
  const name = '槽位端口';
  const ports = SLOTS[slot]!;
  const busy = await busyPorts(Object.values(ports));
  if (!busy.length)
    return { level: 'ok', name, detail: `slot ${slot} 全部空闲（${Object.values(ports).join(' / ')}）` };
  const taken = ALL_SERVICES.filter((service) => busy.includes(ports[SERVICES[service].port]));
  // The owners are looked up side by side, and `Promise.all` below keeps the order of the
  // services.
  const entries = taken.map(async (service) => {
    const port = ports[SERVICES[service].port];
    const owner = await portOwner(port);
    return `${service}:${port}${owner && ` ← ${owner}`}`;
  });
  // On slot 0 one busy client port is enough for a `warn`, which lets the doctor pass; on the
  // other slots a busy port is a `fail`.
  const isClient = slot === 0 && busy.some((port) => CLIENT_PORTS.includes(port));
  return {
    level: isClient ? 'warn' : 'fail',
    name,
    detail: `slot ${slot} 被占用：${(await Promise.all(entries)).join('；')}`,
    hint: isClient ? '这是已安装客户端；开发请用 --slot 1（18400/18410）' : '换一个槽位（--slot 2/3）或先 stop 旧进程',
  };
}

export async function checkClient(): Promise<DoctorCheck> {
  const version = versionIn(installedClient('version.json'));
  const detail = (await installedClientRunning())
    ? `在跑${version && `（${version}）`}，占用 18080/18090`
    : '未运行（18080/18090 空闲）';
  return { level: 'ok', name: '已安装客户端', detail };
}
