import { compareVersions as orderOf } from '#common';

/** Whether the first version is newer (1), older (-1) or equal. Only numbers count: `1.0.0-beta` equals `1.0.0`. */
export function compareVersions(a: unknown, b: unknown): number {
  return orderOf('numbers')(String(a ?? ''), String(b ?? ''));
}
