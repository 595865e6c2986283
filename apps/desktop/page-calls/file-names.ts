import fs from 'node:fs';
import path from 'node:path';

const FORBIDDEN = /[\\/:*?"<>|]+/g;
/** Of such a name nothing but one mark would be left. */
const NO_NAME = /^\.*[\\/:*?"<>|][.\\/:*?"<>|]*$/;
const EXTENSION = /\.[a-z\d]{2,5}$/i;

/** A file name for a picture: the one that the page suggests, else the last part of its address. */
export function safeImageName(name: string, url: string): string {
  const plain =
    (name.trim() || lastPart(url)).replace(NO_NAME, '_').replace(FORBIDDEN, '_').replace(/^\.+/, '') || 'image.png';
  return EXTENSION.test(plain) ? plain : `${plain}.png`;
}

function lastPart(url: string): string {
  try {
    return decodeURIComponent(new URL(url).pathname.split('/').at(-1)!);
  } catch {
    return '';
  }
}

const MOST_ALIKE = 999;

/** Where a file can lie without replacing another one. */
export function uniqueFilePath(folder: string, name: string): string {
  const { name: stem, ext } = path.parse(name);
  for (let count = 0; count <= MOST_ALIKE; count++) {
    const file = path.join(folder, count ? `${stem}-${count}${ext}` : name);
    if (!fs.existsSync(file)) return file;
  }
  throw new Error(`${folder} 里叫「${name}」的文件太多，请先清理`);
}
