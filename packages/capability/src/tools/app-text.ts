import { isRecord } from '#common';
import { isEmpty } from './values.ts';

const KIB = 1024;

/** A version as people write it: 3 is v3, and what has its v keeps it. */
export function vLabel(version: unknown): string {
  if (isEmpty(version)) return '';
  return typeof version === 'string' && /^v/i.test(version) ? version : `v${version}`;
}

/** How the user took an app over; empty when they did not. */
export function adoptedLabel(adopted: unknown): string {
  if (typeof adopted === 'string') return vLabel(adopted);
  if (adopted === true) return '已纳管';
  if (!isRecord(adopted)) return '';
  return vLabel(adopted.version) || (isEmpty(adopted.rev) ? '已纳管' : `rev ${adopted.rev}`);
}

/** The number of files, given as a list or as a count. */
export function countFiles(files: unknown): number {
  if (Array.isArray(files)) return files.length;
  const count = Number(files);
  return Number.isFinite(count) ? count : 0;
}

/** A package's size as the model reads it; one whose size nobody told says so. */
export function fmtBytes(size: unknown): string {
  const bytes = Number(size);
  if (!Number.isFinite(bytes) || bytes <= 0) return '大小未知';
  if (bytes < KIB) return `${bytes}B`;
  return bytes < KIB * KIB ? `${(bytes / KIB).toFixed(1)}KB` : `${(bytes / KIB / KIB).toFixed(1)}MB`;
}

/** Local time to the minute. Takes milliseconds since 1970 or a date's text. */
export function fmtTime(at: unknown): string {
  if (isEmpty(at)) return '';
  const time = new Date(at as number | string);
  if (Number.isNaN(time.getTime())) return String(at).slice(0, 19);
  const two = (value: number) => String(value).padStart(2, '0');
  const day = [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())].join('-');
  return `${day} ${two(time.getHours())}:${two(time.getMinutes())}`;
}
