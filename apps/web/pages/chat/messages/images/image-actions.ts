/*
 * Carries out an action on a picture by one of two routes: through the desktop bridge when that
 * offers image calls, otherwise with fetch, the clipboard and a file save. Each route returns the
 * text for a toast, where an empty string means that none is shown. What either route throws ends
 * in the `catch` of `imageAction`, which shows it as a toast.
 */
import type { DesktopReply } from '#contracts/desktop';
import { saveFile, toast } from '#kit';
import { desktopBridge } from '../../../client/index.ts';
import { imageNameOf } from '../chat-fmt.ts';

type ImageAction = 'copy' | 'download' | 'saveas' | 'reveal';

export const IMAGE_ACTIONS: [action: ImageAction, label: string][] = [
  ['copy', '复制图片'],
  ['download', '下载'],
  ['saveas', '另存为…'],
  ['reveal', '在文件夹显示'],
];

/** Does something with a picture, and says how it went. The desktop program does it where there is one. */
export async function imageAction(action: string, address: string): Promise<void> {
  try {
    const said = desktopBridge()?.image ? await onDesktop(action, address) : await inBrowser(action, address);
    if (said) toast(said);
  } catch (fault) {
    toast(`操作失败：${(fault as Error).message}`);
  }
}

async function onDesktop(action: string, address: string): Promise<string> {
  const { image } = desktopBridge()!;
  const name = imageNameOf(address);
  switch (action) {
    case 'copy':
      done(await image.copy(address));
      return '图片已复制到剪贴板';
    case 'download': {
      const reply = await image.download(address, name);
      return reply.ok ? `已下载到 ${reply.path}` : '下载失败';
    }
    case 'saveas': {
      const reply = await image.saveAs(address, name);
      // `canceled` is asked before `done`, so a cancelled save ends without a toast even when its
      // reply is not ok.
      return reply.canceled ? '' : `已保存到 ${done(reply).path}`;
    }
    case 'reveal':
      done(await image.reveal(address, name));
      return '已在文件夹中显示';
  }
  return '';
}

/**
 * Turns a reply that is not ok into an exception and hands a good one through, so `path` can be
 * read in the same expression.
 */
function done(reply: DesktopReply): DesktopReply {
  if (!reply.ok) throw new Error(reply.message || '未知原因');
  return reply;
}

async function inBrowser(action: string, address: string): Promise<string> {
  switch (action) {
    case 'copy':
      await copyImage(await load(address));
      return '图片已复制到剪贴板';
    case 'download':
    case 'saveas':
      saveFile(imageNameOf(address), await load(address));
      return '';
    case 'reveal':
      return '仅桌面客户端支持「在文件夹显示」';
  }
  return '';
}

async function load(address: string): Promise<Blob> {
  const reply = await fetch(address);
  // `fetch` resolves for a 404 too; without this the body of the error page would be copied or
  // saved as the picture.
  if (!reply.ok) throw new Error(`HTTP ${reply.status}`);
  return reply.blob();
}

async function copyImage(image: Blob): Promise<void> {
  const type = image.type || 'image/png';
  // Without `supports` only PNG passes: `image/jpeg` gives false and goes through `asPng`.
  const isTaken = ClipboardItem.supports?.(type) ?? type === 'image/png'; // browsers learned to tell in 2024
  const item = isTaken ? new Blob([image], { type }) : await asPng(image);
  await navigator.clipboard.write([new ClipboardItem({ [item.type]: item })]);
}

/** Clipboards take no other kind of picture from most browsers. */
async function asPng(image: Blob): Promise<Blob> {
  const bitmap = await createImageBitmap(image);
  const canvas = new OffscreenCanvas(bitmap.width, bitmap.height);
  canvas.getContext('2d')!.drawImage(bitmap, 0, 0);
  return canvas.convertToBlob({ type: 'image/png' });
}
