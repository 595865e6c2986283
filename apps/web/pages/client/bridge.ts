import type { DesktopBridge } from '#contracts/desktop';

/** The desktop program's bridge, which a framed page finds on the window around it; null in a browser. */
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
