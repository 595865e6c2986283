import type { ApplyResult, UpdateCheckOptions, UpdateStatus } from './updates.ts';

/** What the desktop program gives to the top page of its window, as `davudovShell`. A browser has none. */
export interface DesktopBridge {
  /** The operating system, as `win32`. */
  platform: string;
  setTitleBar(colors: TitleBarColors): void;
  /** Opens an http(s) address in the system's browser. */
  openExternal(address: string): Promise<DesktopReply>;
  windowControls: Record<'minimize' | 'toggleMaximize' | 'close' | 'reload', () => void>;
  /** Pictures of this machine's own servers. */
  image: {
    copy(address: string): Promise<DesktopReply>;
    download(address: string, name?: string): Promise<DesktopReply>;
    saveAs(address: string, name?: string): Promise<DesktopReply>;
    reveal(address: string, name?: string): Promise<DesktopReply>;
  };
  /** Files that the agent made, by their id: no page learns where they lie. */
  artifact: Record<'reveal' | 'open', (id: string) => Promise<DesktopReply>>;
  notify: {
    done(report: TaskReport): void;
    /** Hears the session whose notification the user clicked. */
    onOpen(listener: (sessionId: string) => void): () => void;
  };
  update: {
    status(): Promise<UpdateAnswer>;
    check(options?: UpdateCheckOptions): Promise<UpdateAnswer>;
    apply(): Promise<ApplyResult>;
    onStatus(listener: (status: UpdateStatus) => void): () => void;
  };
}

export interface TitleBarColors {
  color: string;
  symbolColor?: string;
}

export interface TaskReport {
  title: string;
  sessionId: string;
  ok: boolean;
  stopped: boolean;
}

export interface DesktopReply {
  ok: boolean;
  /** Where a picture was written. */
  path?: string;
  /** The user closed the dialog. */
  canceled?: boolean;
  message?: string;
}

/** A refusal holds no more than these three. */
export type UpdateAnswer = Partial<UpdateStatus> & Pick<UpdateStatus, 'state' | 'current' | 'error'>;
