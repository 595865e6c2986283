const VERSION = /^(\d+)\.(\d+)\.(\d+)(?:-(.+))?$/;

/** The newest version first. What is no version keeps its place, and the others are put in order around it. */
export function newestFirst<Entry extends { version: string }>(entries: readonly Entry[]): Entry[] {
  const sorted = entries.filter(({ version }) => VERSION.test(version)).sort((a, b) => compare(b.version, a.version));
  return entries.map((entry) => (VERSION.test(entry.version) ? sorted.shift()! : entry));
}

/** A release follows its pre-releases, which compare as texts. */
function compare(a: string, b: string): number {
  const [left, right] = [VERSION.exec(a)!, VERSION.exec(b)!];
  for (const place of [1, 2, 3]) {
    const difference = Number(left[place]) - Number(right[place]);
    if (difference) return difference;
  }
  const [before, after] = [left[4], right[4]];
  if (before === after) return 0;
  if (!before || !after) return before ? -1 : 1;
  return before < after ? -1 : 1;
}
