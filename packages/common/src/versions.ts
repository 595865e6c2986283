/**
 * How versions are put in order. The kinds of packages name their versions differently, so each has its own rule:
 * - `numbers`: every part counts as a number, and words as 0: `1.0.0-beta` equals `1.0.0`. For plugins.
 * - `semantic`: a release follows its pre-releases, and `rc.10` follows `rc.9`; null when either text is no version.
 *   For the client itself.
 * - `text`: three numbers, then the whole texts: `1.0.0-rc.1` follows `1.0.0`. For apps in the market.
 * - `stages`: three numbers, then `dev`, `rc` and the release, each by its own number. For client releases.
 */
export type VersionRule = 'numbers' | 'semantic' | 'text' | 'stages';

/** Below 0 when the first version is older, above when it is newer, 0 when neither is. */
export type VersionOrder = (a: string, b: string) => number;

const ORDERS: Record<VersionRule, VersionOrder> = {
  numbers: (a, b) => firstDifference(numbersIn(a, /[.+-]/), numbersIn(b, /[.+-]/)),
  semantic: (a, b) => compareCores(a, b) || comparePreReleases(preReleaseOf(a), preReleaseOf(b)),
  text: (a, b) => compareCores(a, b) || compareTexts(a, b),
  stages: (a, b) => compareCores(a, b) || firstDifference(stageOf(a), stageOf(b)) || compareTexts(a, b),
};

/** The order that a rule gives, as `sort` takes it. */
export function compareVersions(rule: 'semantic'): (a: string, b: string) => number | null;
export function compareVersions(rule: Exclude<VersionRule, 'semantic'>): VersionOrder;
export function compareVersions(rule: VersionRule): (a: string, b: string) => number | null {
  const order = ORDERS[rule];
  return rule === 'semantic' ? (a, b) => (isVersion(a) && isVersion(b) ? order(a, b) : null) : order;
}

/** Whether a text is a version such as `1.2.3`, `v1.2.3-rc.1` or `1.2.3+b7`. */
export function isVersion(text: string): boolean {
  return /^v?\d+\.\d+\.\d+(-[\da-z.-]+)?(\+[\da-z.-]+)?$/i.test(text.trim());
}

/** The three numbers before any `-` or `+`. */
function compareCores(a: string, b: string): number {
  const core = (version: string) => numbersIn(version.trim().replace(/^v/i, '').split(/[-+]/)[0]!, '.').slice(0, 3);
  return firstDifference(core(a), core(b));
}

function numbersIn(text: string, between: RegExp | string): number[] {
  return text.split(between).map((part) => (/^\d+$/.test(part) ? Number(part) : 0));
}

function firstDifference(a: number[], b: number[]): number {
  for (let i = 0; i < Math.max(a.length, b.length); i++) {
    const difference = (a[i] ?? 0) - (b[i] ?? 0);
    if (difference) return Math.sign(difference);
  }
  return 0;
}

const collator = new Intl.Collator('und');

function compareTexts(a: string, b: string): number {
  return collator.compare(a, b);
}

/** What follows the first hyphen, without a build's mark; empty for a release. */
function preReleaseOf(version: string): string {
  return /^[^+-]*-([^+]*)/.exec(version)?.[1]?.trim() ?? '';
}

function comparePreReleases(a: string, b: string): number {
  if (a === b) return 0;
  if (!a || !b) return a ? -1 : 1;
  const [left, right] = [a.split('.'), b.split('.')];
  const place = left.findIndex((part, i) => part !== right[i]);
  const [x, y] = [left[place], right[place]];
  if (x === undefined || y === undefined) return Math.sign(left.length - right.length);
  if (/^\d+$/.test(x) && /^\d+$/.test(y)) return Math.sign(Number(x) - Number(y));
  return x < y ? -1 : 1;
}

const STAGES = [/^dev\./, /^rc\./, /^$/];

/** The rank of a version's tag, and the number that ends it. */
function stageOf(version: string): number[] {
  const tag = version.split('-')[1] ?? '';
  return [STAGES.findIndex((stage) => stage.test(tag)) + 1, Number(/\.(\d+)$/.exec(tag)?.[1] ?? 0)];
}
