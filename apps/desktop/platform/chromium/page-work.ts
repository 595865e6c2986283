import fs from 'node:fs';
import type { BrowserWindow } from './window.ts';

// What the system does for web pages only is done beside the client's page. The functions that run there are sent as
// text and use nothing from outside themselves.
declare const Notification: { permission: string; new (title: string, options: object): Notice };
interface Notice {
  onclick: unknown;
  onclose: unknown;
  onerror: unknown;
}

/** Shows a message of the system's own, as long as it has any. */
export function showNotice(
  window: BrowserWindow,
  icon: string,
  { title, text, onClick }: { title: string; text: string; onClick(): void },
): void {
  const picture = `data:image/png;base64,${fs.readFileSync(icon, 'base64')}`;
  const clicked = window.run(
    (title: string, body: string, icon: string) =>
      new Promise((resolve) => {
        if (Notification.permission !== 'granted') return resolve(false);
        const notice = new Notification(title, { body, icon });
        notice.onclick = () => resolve(true);
        notice.onclose = notice.onerror = () => resolve(false);
      }),
    title,
    text,
    picture,
  );
  clicked.then(
    (isClicked) => isClicked && onClick(),
    () => {}, // the page has gone, and nobody hears of the click any more
  );
}

declare function createImageBitmap(picture: Blob): Promise<{ width: number; height: number }>;
declare class OffscreenCanvas {
  constructor(width: number, height: number);
  getContext(kind: '2d'): { drawImage(picture: unknown, x: number, y: number): void };
  convertToBlob(): Promise<Blob>;
}
declare class ClipboardItem {
  constructor(items: Record<string, Blob>);
}

/** Puts a picture of any kind on the clipboard; false when it is none. */
export function copyImage(window: BrowserWindow, bytes: Uint8Array): Promise<boolean> {
  return window.run(async (base64: string) => {
    const file = new Blob([Uint8Array.from(atob(base64), (unit) => unit.charCodeAt(0))]);
    const picture = await createImageBitmap(file).catch(() => null);
    if (!picture) return false;
    const canvas = new OffscreenCanvas(picture.width, picture.height);
    canvas.getContext('2d').drawImage(picture, 0, 0);
    const { clipboard } = navigator as unknown as { clipboard: { write(items: ClipboardItem[]): Promise<void> } };
    await clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })]);
    return true;
  }, Buffer.from(bytes).toString('base64'));
}
