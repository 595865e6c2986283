/*
 * Tells whether a TCP port can be listened on, and which program holds it if not. The first
 * question is answered by briefly opening a server, the second by a lookup that differs for Linux,
 * macOS and Windows.
 */
import fs from 'node:fs';
import { createServer } from 'node:net';
import { runChild } from '#common';

/**
 * Any listen error counts as not free, including a refused permission or a host address this
 * machine doesn't have. On success the promise resolves only after the probe has closed, so the
 * caller can take the port at once.
 */
export function isFree(port: number, host: string): Promise<boolean> {
  return new Promise((resolve) => {
    const probe = createServer();
    probe.once('error', () => resolve(false));
    probe.listen(port, host, () => probe.close(() => resolve(true)));
  });
}

/** The program that listens on a port, as it was started; empty when the system doesn't tell. */
export async function holderOf(port: number): Promise<string> {
  // Other platforms have no entry here and end in the empty string.
  const find = { linux: onLinux, darwin: onMac, win32: onWindows }[process.platform as string];
  return (await find?.(port)) ?? '';
}

const LISTENING = '0A';

/** The kernel's own lists: tools that print them are missing on many machines. */
function onLinux(port: number): string {
  const sockets = ['/proc/net/tcp', '/proc/net/tcp6'].flatMap((list) => {
    const rows = fs.existsSync(list) ? fs.readFileSync(list, 'utf8').split('\n').slice(1) : [];
    return rows.map((row) => row.trim().split(/\s+/));
  });
  // The local address ends in the port in hexadecimal, so 0100007F:1F90 is port 8080. Column 9 is
  // the socket's inode, written here the way the links under /proc/PID/fd name it.
  const wanted = sockets
    .filter(([, local = '', , state]) => state === LISTENING && Number.parseInt(local.split(':')[1]!, 16) === port)
    .map((row) => `socket:[${row[9]}]`);
  for (const pid of fs.readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    // The try stands inside the loop so that one unreadable process doesn't end the search.
    try {
      const open = fs.readdirSync(`/proc/${pid}/fd`).map((fd) => fs.readlinkSync(`/proc/${pid}/fd/${fd}`));
      if (!open.some((target) => wanted.includes(target))) continue;
      // The kernel separates the arguments with NUL characters.
      const command = fs.readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').trim();
      return `${command} (process ${pid})`;
    } catch {
      // another user's process, or one that has just ended
    }
  }
  return '';
}

async function onMac(port: number): Promise<string> {
  const { stdout } = await runChild('lsof', ['-nP', '-t', `-iTCP:${port}`, '-sTCP:LISTEN']);
  const pid = stdout.trim().split('\n')[0];
  if (!pid) return '';
  const command = await runChild('ps', ['-o', 'command=', '-p', pid]);
  return `${command.stdout.trim()} (process ${pid})`;
}

async function onWindows(port: number): Promise<string> {
  const find = `$id = (Get-NetTCPConnection -State Listen -LocalPort ${port})[0].OwningProcess
    "$((Get-Process -Id $id).Path) (process $id)"`;
  const { ok, stdout } = await runChild('powershell', ['-NoProfile', '-NonInteractive', '-Command', find]);
  return ok ? stdout.trim() : '';
}
