/** What the desktop host gives to the top page of its window. Each page uses only what it names here. */
export interface DesktopBridge {
  setTitleBar?(colors: { color: string; symbolColor: string }): unknown;
  openExternal?(address: string): Promise<unknown>;
  windowControls?: Partial<Record<'minimize' | 'toggleMaximize' | 'reload' | 'close', () => unknown>>;
  notify?: {
    onOpen?(callback: (sessionId: string) => void): unknown;
    done?(note: { title: string; sessionId: string; ok: boolean; stopped: boolean }): void;
  };
  image?: Record<'copy' | 'download' | 'saveAs' | 'reveal', (address: string, name?: string) => Promise<BridgeResult>>;
  artifact?: Record<'reveal' | 'open', (id: string) => Promise<BridgeResult>>;
}

interface BridgeResult {
  ok: boolean;
  path?: string;
  canceled?: boolean;
  message?: string;
}

/** The desktop host's bridge, which a framed page finds on the window around it; null in a browser. */
export function desktopBridge(): DesktopBridge | null {
  for (const find of [() => window.top?.davudovShell, () => window.davudovShell]) {
    try {
      const bridge = find();
      if (bridge) return bridge;
    } catch {
      // a page of another origin around this one has no bridge for it
    }
  }
  return null;
}
