/*
 * Gives each version status its display label and its permitted next statuses. The lookups take
 * plain strings, so a caller can pass a status it has not checked.
 */
import type { VersionStatus } from '#contracts/market-apps';

export const STATUS_LABEL: Readonly<Record<VersionStatus, string>> = Object.freeze({
  dev: '开发版',
  review: '送审中',
  published: '已发布',
  offline: '已下架',
});

/** Every other move is refused. A version that went offline comes back through a new review alone. */
export const TRANSITIONS: Readonly<Record<VersionStatus, readonly VersionStatus[]>> = Object.freeze({
  dev: ['review'],
  review: ['published', 'dev'],
  published: ['offline'],
  offline: ['review'],
});

export function canTransition(from: string, to: string): boolean {
  // Only own keys count: 'constructor' as `from` gives false, where a bare lookup would find an
  // inherited function and fail at includes.
  return Object.hasOwn(TRANSITIONS, from) && (TRANSITIONS[from as VersionStatus] as readonly string[]).includes(to);
}

export function downloadable(status: string | undefined): boolean {
  return status === 'published';
}

export function statusLabel(status: string): string {
  return Object.hasOwn(STATUS_LABEL, status) ? STATUS_LABEL[status as VersionStatus] : status;
}
