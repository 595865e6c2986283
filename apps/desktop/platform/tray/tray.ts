import type { TrayOptions } from '../host-platform.ts';
import type { SystemTray } from './system-tray.ts';

/** Fails where the system has no place for it, or doesn't let this program in. */
export async function openTray(options: TrayOptions): Promise<SystemTray> {
  if (process.platform === 'win32') return (await import('./windows.ts')).openWindowsTray(options);
  if (process.platform === 'linux') return (await import('./linux.ts')).openLinuxTray(options);
  throw new Error('这个系统的托盘还不支持');
}
