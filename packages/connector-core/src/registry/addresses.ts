import { isAbsent, withoutSlash } from '#common';
import type { Environment } from '../types.ts';

const REFERENCE = /\$\{([A-Za-z_][A-Za-z0-9_]*)(?::-([^}]*))?\}/g;

/** Fills in `${NAME}` and `${NAME:-default}`. An empty variable counts as unset. */
export function expandEnv<T>(value: T, env: Environment = process.env): T {
  if (typeof value !== 'string') return value;
  return value.replace(REFERENCE, (_, name: string, fallback?: string) => env[name] || (fallback ?? '')) as T;
}

export function normalizeBase(base: unknown): string {
  return withoutSlash(isAbsent(base) ? '' : String(base).trim());
}

/** A path behind a base, with one slash between them; the path stays as it is written. */
export function joinUrl(base: unknown, path?: string | null): string {
  const start = normalizeBase(base);
  if (!path) return start;
  return path.startsWith('/') ? start + path : `${start}/${path}`;
}

/** Scheme, host and port. */
export function originOf(url: string): string {
  const { protocol, host } = new URL(url);
  return `${protocol}//${host}`;
}

/** Path and query. */
export function originPathOf(url: string): string {
  const { pathname, search } = new URL(url);
  return pathname + search;
}

/** What follows the base in an address; for one that doesn't lie under it, its own path. */
export function toBaseRelative(url: string, base: unknown): string {
  const start = normalizeBase(base);
  const rest = url.slice(start.length);
  if (!start || !url.startsWith(start) || !/^([/?]|$)/.test(rest)) return originPathOf(url);
  return rest.startsWith('/') ? rest : `/${rest}`;
}
