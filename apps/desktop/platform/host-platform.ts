/**
 * What the desktop program needs of the system around it: a window for its pages, and what a page can't do itself.
 * Some systems lack some of it. What may be missing is optional, or fails, and the program goes on without.
 */
export interface HostPlatform {
  /**
   * True for the only running program over a folder. A further one gets false, and the first one hears of it. The end
   * of the process gives the folder free, however it ends.
   */
  claim(folder: string, onSecondStart: () => void): Promise<boolean>;
  openWindow(options: WindowOptions): Promise<HostWindow>;
  /** Fails where there is no place for it. */
  createTray(options: TrayOptions): Promise<Tray>;
  /** Whether the system starts this program at sign-in. */
  loginItem: LoginItem;
  /** Shows a message of the system's own. Does nothing where that can't be done. */
  notify(message: { title: string; text: string; onClick(): void }): Promise<void>;
  /** Shows a box and waits until the user has closed it. */
  showMessage(message: { kind: 'error' | 'info'; title: string; text: string; detail?: string }): Promise<void>;
  /** Asks where to save a file; null when the user changed their mind. */
  chooseSaveFile(question: { title: string; name: string; filters: FileFilter[] }): Promise<string | null>;
  /** Puts a picture on the clipboard. False when the bytes are none. */
  copyImage(bytes: Uint8Array): Promise<boolean>;
  /** Shows a file, selected, in the file manager. */
  showInFolder(file: string): Promise<void>;
  /** Opens a file, a folder or a web address with the program that the user has for it. Fails when there is none. */
  open(target: string): Promise<void>;
  downloadsFolder(): Promise<string>;
  /**
   * Lets this program, and every one that it starts, go through the system's proxy and trust the certificates that the
   * system trusts. `addresses` are those that will be asked.
   */
  joinNetwork(addresses: string[]): Promise<void>;
  /** Closes the window, the tray and everything else of this platform. */
  end(): Promise<void>;
}

export interface WindowOptions {
  /** Under which the system groups the program's windows and messages. */
  appId: string;
  title: string;
  icon: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  /** Shows until the page paints. */
  background: string;
  /** Of the buttons that are drawn over the page's own title bar, where the platform can do that. */
  titleBar: TitleBar;
  url: string;
  /** The page begins out of sight, as after `hide`. */
  hidden?: boolean;
  /** A page calls; what this gives or throws is its answer. `url` is the address of that page. */
  onCall(channel: string, payload: unknown, url: string): unknown;
  /** A page wanted another window. There is never a second one. */
  onNewWindow(url: string): void;
  /** The user has closed the window. False lets its page go on out of sight, as `hide` does. */
  mayClose(): Promise<boolean>;
  /** The window is closed, and its page with it. `fault`: why that can't go on out of sight, as it should. */
  onClosed(fault?: unknown): void;
  /** The window came to the front. */
  onFocus(): void;
  /** The window is gone, and the user didn't close it. */
  onLost(): void;
}

export interface HostWindow {
  load(url: string): Promise<void>;
  reload(): Promise<void>;
  /** Brings it to the front, whether it was hidden, minimised or behind others. */
  show(): Promise<void>;
  /** Out of sight, where its page goes on. Only `show` brings it back. */
  hide(): Promise<void>;
  minimize(): Promise<void>;
  toggleMaximize(): Promise<void>;
  /** Whether the user sees it and works in it. */
  isInFront(): Promise<boolean>;
  setTitleBar?(bar: TitleBar): void;
  /** Draws the user's eye to the window's place in the task bar. */
  flash?(on: boolean): void;
  /** Tells the top page something. */
  send(channel: string, payload: unknown): void;
}

export interface TitleBar {
  color: string;
  symbolColor: string;
  height: number;
}

export interface Tray {
  setToolTip(text: string): void;
  setMenu(items: MenuItem[]): void;
}

export interface TrayOptions {
  icon: string;
  title: string;
  onClick(): void;
  /** The icon is gone, and won't come back. */
  onLost(): void;
}

export interface LoginItem {
  isOn(): Promise<boolean>;
  /** A wish: ask again to see what came of it. `command` is a program with its arguments. */
  turn(on: boolean, command: string[]): Promise<void>;
}

export type MenuItem = 'separator' | { label: string; checked?: boolean; click(): void };

export interface FileFilter {
  name: string;
  /** Without their dot; `*` is every file. */
  extensions: string[];
}
