import type { CatalogStats } from '#contracts/catalog-views';
import { state } from './state.ts';

const NUMBER = new Intl.NumberFormat('zh-CN');

/** `12,345`, or a dash for what isn't known. */
export function figure(value: unknown): string {
  return typeof value === 'number' ? NUMBER.format(value) : '—';
}

/** Of very many devices no points are counted: then there are not none. */
export function pointCount(value: unknown, stats: CatalogStats | undefined = state.stats): string {
  return !value && stats?.catalog?.pointsSkipped ? '—' : figure(value);
}

export function percent(value: unknown): string {
  return typeof value === 'number' ? `${value.toFixed(1)}%` : '—';
}

/** How long a bar is, in percent; never so short that it can't be seen. */
export function share(value: number, most: number, least = 2): number {
  return Math.max(least, (value / Math.max(1, most)) * 100);
}
