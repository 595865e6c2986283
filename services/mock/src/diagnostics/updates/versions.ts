interface Version {
  numbers: number[];
  /** The pre-release part; empty for a release. */
  pre: string;
}

const FORM = /^v?(\d+)\.(\d+)\.(\d+)(?:-([\da-z.-]+))?(?:\+[\da-z.-]+)?$/i;

export function parseVersion(text: string): Version | null {
  const match = FORM.exec(text.trim());
  return match && { numbers: match.slice(1, 4).map(Number), pre: match[4] ?? '' };
}

/** -1 when `a` comes before `b`, 1 when it comes after, 0 when they are equal; null when either is no version. */
export function compareVersions(a: string, b: string): number | null {
  const [left, right] = [parseVersion(a), parseVersion(b)];
  if (!left || !right) return null;
  const distances = left.numbers.map((number, place) => number - right.numbers[place]!);
  return Math.sign(distances.find((distance) => distance !== 0) ?? comparePre(left.pre, right.pre));
}

/** A release comes after its own pre-releases; those go by their parts, so that `rc.10` follows `rc.9`. */
function comparePre(a: string, b: string): number {
  if (a === b) return 0;
  if (!a || !b) return a ? -1 : 1;
  const [left, right] = [a.split('.'), b.split('.')];
  const place = left.findIndex((part, i) => part !== right[i]);
  const [x, y] = [left[place], right[place]];
  if (x === undefined || y === undefined) return left.length - right.length;
  if (/^\d+$/.test(x) && /^\d+$/.test(y)) return Number(x) - Number(y);
  return x < y ? -1 : 1;
}
