/** Whether the first version is newer (1), older (-1) or equal. Only numbers count: `1.0.0-beta` equals `1.0.0`. */
export function compareVersions(a: unknown, b: unknown): -1 | 0 | 1 {
  const [left, right] = [partsOf(a), partsOf(b)];
  for (let i = 0; i < Math.max(left.length, right.length); i++) {
    const difference = (left[i] ?? 0) - (right[i] ?? 0);
    if (difference) return difference > 0 ? 1 : -1;
  }
  return 0;
}

function partsOf(version: unknown): number[] {
  return String(version ?? '')
    .split(/[.+-]/)
    .map((part) => (/^\d+$/.test(part) ? Number(part) : 0));
}
