/** A size as versions show it: `512 B`, `2.0 KB`, `20 KB` or `3.0 MB`; a dash for none. */
export function fmtBytes(bytes: unknown): string {
  const count = Number(bytes);
  if (!Number.isFinite(count) || count <= 0) return '—';
  if (count < 1024) return `${Math.round(count)} B`;
  if (count < 1024 ** 2) return `${(count / 1024).toFixed(count < 10 * 1024 ? 1 : 0)} KB`;
  return `${(count / 1024 ** 2).toFixed(1)} MB`;
}
