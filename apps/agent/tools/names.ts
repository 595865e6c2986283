import { sha256 } from '#common/secrets';

const LONGEST = 64;

/**
 * A tool's name as model endpoints take it: short, and of letters, digits, `_` and `-` alone. The same tool always has
 * the same one, since conversations hold it.
 */
export function nameForModel(name: string): string {
  if (/^[\w-]+$/.test(name) && name.length <= LONGEST) return name;
  const mark = `_${sha256(name).slice(0, 8)}`;
  return name.replace(/[^\w-]/g, '_').slice(0, LONGEST - mark.length) + mark;
}
