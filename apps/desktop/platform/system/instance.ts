import fs from 'node:fs';
import { connect, createServer } from 'node:net';
import os from 'node:os';
import path from 'node:path';
import { keepFileLock, sha256 } from '#common';
import { powershell } from './powershell.ts';

/**
 * Makes this process the only one over a folder until it ends. False when another one is; that one is told that somebody
 * tried.
 */
export async function claimFolder(folder: string, onSecondStart: () => void): Promise<boolean> {
  const door = doorOf(folder);
  if (!keepFileLock(path.join(folder, 'instance'))) {
    if (process.platform === 'win32') await powershell(LET_FORWARD).catch(() => {});
    await knock(door);
    return false;
  }
  if (process.platform !== 'win32') fs.rmSync(door, { force: true }); // of a process that was killed
  const server = createServer((visitor) => {
    visitor.on('error', () => {}).destroy();
    onSecondStart();
  });
  server.on('error', () => {}); // further starts still end; only nobody hears of them
  server.listen(door).unref();
  return true;
}

/** Windows lets only what the user has just clicked come to the front. This passes it on to the window that is there. */
const LET_FORWARD = `Add-Type -Namespace Tarnello -Name Front -MemberDefinition '
  [DllImport("user32.dll")] public static extern bool AllowSetForegroundWindow(int process);'
  [void][Tarnello.Front]::AllowSetForegroundWindow(-1)`;

function knock(door: string): Promise<void> {
  return new Promise((resolve) => {
    connect(door)
      .on('error', () => {})
      .on('close', () => resolve());
  });
}

const LONGEST_DOOR = 100;

/** Where the running program hears of others: in its own folder, unless that lies too deep for the name of a socket. */
function doorOf(folder: string): string {
  const inside = path.join(folder, 'instance.sock');
  if (process.platform !== 'win32' && Buffer.byteLength(inside) < LONGEST_DOOR) return inside;
  const name = `tarnello-${sha256(path.resolve(folder)).slice(0, 16)}`;
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : path.join(os.tmpdir(), `${name}.sock`);
}
