import { desktopBridge } from './bridge.ts';

/** Opens an address outside the client: in the system's browser, or in a window that knows nothing of this page. */
export function openOutside(address: string): void {
  const bridge = desktopBridge();
  if (!bridge?.openExternal) window.open(address, '_blank', 'noopener,noreferrer');
  else bridge.openExternal(address).catch((error) => console.warn('[davudov] 打开系统浏览器失败', error));
}
