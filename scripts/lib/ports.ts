import fs from 'node:fs';
import { runChild } from '#common';

/** The program that listens on a port, as it was started; empty when the system doesn't tell. */
export async function holderOf(port: number): Promise<string> {
  const pid = (await listeners()).get(port);
  const command = pid && (await commandOf(pid));
  return command ? `${command} (process ${pid})` : '';
}

/** Which process listens on which port, as far as the system tells. */
export async function listeners(): Promise<Map<number, number>> {
  const list = { linux: onLinux, darwin: onMac, win32: onWindows }[process.platform as string];
  return new Map(await list?.());
}

/** The command line of a process; empty when the system doesn't tell. */
export async function commandOf(pid: number): Promise<string> {
  if (process.platform === 'linux') {
    const read = () => fs.readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').trim();
    return unlessRefused(read) ?? '';
  }
  const onWindows = ['-NoProfile', '-NonInteractive', '-Command', `(${winProcess(pid)}).CommandLine`];
  const { stdout } = await (process.platform === 'win32'
    ? runChild('powershell', onWindows)
    : runChild('ps', ['-o', 'command=', '-p', String(pid)]));
  return stdout.trim();
}

const winProcess = (pid: number) => `Get-CimInstance Win32_Process -Filter 'ProcessId=${pid}'`;

type Listener = [port: number, pid: number];

const LISTENING = '0A';

/** The kernel's own lists: tools that print them are missing on many machines. */
function onLinux(): Listener[] {
  const ports = new Map<string, number>();
  for (const list of ['/proc/net/tcp', '/proc/net/tcp6'].filter((file) => fs.existsSync(file))) {
    for (const row of fs.readFileSync(list, 'utf8').split('\n').slice(1)) {
      const [, local = '', , state, , , , , , inode] = row.trim().split(/\s+/);
      if (state === LISTENING) ports.set(`socket:[${inode}]`, Number.parseInt(local.split(':')[1]!, 16));
    }
  }
  const processes = fs.readdirSync('/proc').filter((name) => /^\d+$/.test(name));
  return processes.flatMap((pid) => {
    const open = unlessRefused(() => fs.readdirSync(`/proc/${pid}/fd`)) ?? [];
    return open.flatMap((fd): Listener[] => {
      const port = ports.get(unlessRefused(() => fs.readlinkSync(`/proc/${pid}/fd/${fd}`)) ?? '');
      return port ? [[port, Number(pid)]] : [];
    });
  });
}

/** Another user's process refuses, and so does one that has just ended. */
function unlessRefused<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

async function onMac(): Promise<Listener[]> {
  const { stdout } = await runChild('lsof', ['-nP', '-iTCP', '-sTCP:LISTEN', '-Fpn']);
  let pid = 0;
  return stdout.split('\n').flatMap((line): Listener[] => {
    if (line.startsWith('p')) pid = Number(line.slice(1));
    const port = /^n.*:(\d+)$/.exec(line)?.[1];
    return port ? [[Number(port), pid]] : [];
  });
}

async function onWindows(): Promise<Listener[]> {
  const { stdout } = await runChild('netstat', ['-ano']);
  const rows = stdout.matchAll(/^\s*TCP\s+\S+:(\d+)\s+\S+\s+LISTENING\s+(\d+)/gim);
  return [...rows].map(([, port, pid]) => [Number(port), Number(pid)]);
}
