import type { HostPlatform, Tray } from '../host-platform.ts';

/** An icon beside the clock. What has one there can also draw the user's eye by itself. */
export interface SystemTray extends Tray {
  notify(message: Parameters<HostPlatform['notify']>[0]): void;
  /** Lets a program's place in the task bar flash. */
  flash?(pid: number, on: boolean): void;
  end(): void;
}
