import { compareVersions as compareBy, isVersion } from '#common';
import { type Problem, parseProblem } from './errors.ts';

export interface Version {
  major: number;
  minor: number;
  patch: number;
  /** What follows the hyphen; empty for a release. */
  pre: string;
}

/** Null when the text is no version such as `1.2.3`, `v1.2.3-rc.1` or `1.2.3+b7`. */
export function parseVersion(text: string): Version | null {
  const parts = isVersion(text) && /^v?(\d+)\.(\d+)\.(\d+)(?:-([^+]*))?/i.exec(text.trim());
  if (!parts) return null;
  return { major: Number(parts[1]), minor: Number(parts[2]), patch: Number(parts[3]), pre: parts[4] ?? '' };
}

/** -1, 0 or 1, as the first version comes before, with or after the second; null when either is none. */
export const compareVersions = compareBy('semantic');

export type Classified =
  | { state: 'available'; forced: boolean; compare: number }
  | { state: 'up_to_date' | 'ahead'; compare: number }
  | { state: 'failed'; error: Problem };

/** What the newest release means for the running version. An older one is never offered. */
export function classifyUpdate(
  current: string,
  latest: string,
  { mandatory = false, minFrom = '0.0.0' }: { mandatory?: boolean; minFrom?: string } = {},
): Classified {
  const compare = compareVersions(latest, current);
  if (compare === null) return { state: 'failed', error: parseProblem('更新源返回的版本号不合法') };
  if (compare <= 0) return { state: compare ? 'ahead' : 'up_to_date', compare };
  const named = minFrom && minFrom !== '0.0.0';
  const fromLowest = named ? compareVersions(current, minFrom) : 0;
  if (fromLowest === null) return { state: 'failed', error: parseProblem('更新源的 minFrom 不合法') };
  return { state: 'available', forced: mandatory || fromLowest < 0, compare };
}
