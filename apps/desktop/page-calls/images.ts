/*
 * Serves a page's requests to copy, download, save or reveal a picture. Each handler first fetches
 * the bytes through fetchImageBytes, and those that write a file also get a name from fetchImage.
 * Failures are thrown, while a dismissed save dialog is an ordinary reply marked canceled.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { asRecord } from '#common';
import type { DesktopReply } from '#contracts/desktop';
import type { FileFilter, HostPlatform } from '../platform/host-platform.ts';
import type { PageCalls } from './calls.ts';
import { safeImageName, uniqueFilePath } from './file-names.ts';

const IMG_URL_OK = /^https?:\/\/(127\.0\.0\.1|localhost)(:\d+)?\//i;
const MOST_REDIRECTS = 10;

const FILTERS: FileFilter[] = [
  { name: '图片', extensions: ['png', 'jpg', 'jpeg', 'webp', 'gif'] },
  { name: '所有文件', extensions: ['*'] },
];

/** Pictures come from this machine alone, however often they are redirected. */
export async function fetchImageBytes(url: string): Promise<Uint8Array> {
  let address = url;
  for (let redirects = 0; ; redirects++) {
    if (!IMG_URL_OK.test(address)) throw new Error('只允许本机图片地址');
    // With manual redirects fetch hands back the 3xx reply, so the next address passes the check
    // above before it is asked.
    const reply = await fetch(address, { redirect: 'manual' });
    if (reply.ok) return new Uint8Array(await reply.arrayBuffer());
    void reply.body?.cancel();
    const next = reply.status >= 300 && reply.status < 400 && reply.headers.get('location');
    // Ten redirects are followed, which makes eleven requests at most; an eleventh redirect ends
    // here, as does an error status or a redirect without a location.
    if (!next || redirects === MOST_REDIRECTS) throw new Error(`HTTP ${reply.status}`);
    // A location may be relative: /b.png is resolved against the address that sent it.
    address = new URL(next, address).href;
  }
}

export function imageCalls(platform: HostPlatform): PageCalls {
  return {
    async 'davudov:image-copy'(url): Promise<DesktopReply> {
      if (!(await platform.copyImage(await fetchImageBytes(String(url))))) throw new Error('不是有效图片');
      return { ok: true };
    },
    async 'davudov:image-download'(request): Promise<DesktopReply> {
      const { bytes, name } = await fetchImage(request);
      const folder = await platform.downloadsFolder();
      fs.mkdirSync(folder, { recursive: true });
      // Chosen and written in one go: two downloads of one name give two files.
      const file = uniqueFilePath(folder, name);
      fs.writeFileSync(file, bytes, { flag: 'wx' });
      return { ok: true, path: file };
    },
    async 'davudov:image-save-as'(request): Promise<DesktopReply> {
      const { bytes, name } = await fetchImage(request);
      const file = await platform.chooseSaveFile({ title: '图片另存为', name, filters: FILTERS });
      if (!file) return { ok: false, canceled: true };
      // Unlike the download, this replaces an existing file, since the path comes from the dialog.
      fs.writeFileSync(file, bytes);
      return { ok: true, path: file };
    },
    async 'davudov:image-reveal'(request): Promise<DesktopReply> {
      const { bytes, name } = await fetchImage(request);
      const file = path.join(os.tmpdir(), 'davudov-images', name);
      fs.mkdirSync(path.dirname(file), { recursive: true });
      fs.rmSync(file, { force: true }); // what another user may have put there would be followed
      fs.writeFileSync(file, bytes, { flag: 'wx' });
      await platform.showInFolder(file);
      return { ok: true, path: file };
    },
  };
}

async function fetchImage(request: unknown): Promise<{ bytes: Uint8Array; name: string }> {
  const { url, name } = asRecord(request);
  // A missing name becomes empty text, which makes safeImageName turn to the address; String alone
  // would give undefined.png.
  return { bytes: await fetchImageBytes(String(url)), name: safeImageName(String(name ?? ''), String(url)) };
}
