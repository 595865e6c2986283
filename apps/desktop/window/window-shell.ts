import type { HostPlatform, HostWindow, WindowOptions } from '../platform/host-platform.ts';
import type { HostSettings } from '../start/settings.ts';

/** What the window and its surroundings need of the program. */
export interface ShellOptions {
  platform: HostPlatform;
  settings: Pick<HostSettings, 'pagesPort' | 'entry' | 'command'>;
  log(...words: unknown[]): void;
  onCall: WindowOptions['onCall'];
  isQuitting(): boolean;
  quit(): void;
}

/** The one window, the icon beside the clock, and how many results the user hasn't seen yet. */
export interface WindowShell {
  /** Null before it was created and after it was closed, and where the pages are in a browser of the user's own. */
  readonly window: HostWindow | null;
  /** Settled once it is known whether there is one. */
  createTray(): Promise<void>;
  /** `hidden` shows only the tray, or a minimised window where there is none. */
  createWindow(options?: { hidden?: boolean }): Promise<void>;
  /** Brings the window to the front, or creates it. */
  showWindow(): Promise<void>;
  /** Into the tray; where there is none, the window is minimised. */
  hideWindow(): Promise<void>;
  /** Shows a page of the client in the window. */
  openView(view: string): Promise<void>;
  /** A task has ended while nobody looked. */
  countResult(): void;
  markAllRead(): void;
  refreshTrayTip(): void;
}
