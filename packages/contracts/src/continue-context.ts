import { cutPoints, isAbsent } from '#common/text';

/** What the user sees of a turn that carries an earlier one on. */
export const CONTINUE_TEXT = { stop: '继续这一轮', retry: '从失败处重试' } as const;

export const CONTINUE_FROM_MAX = 4000;
export const CONTINUE_PATHS_MAX = 20;
export const CONTINUE_PATH_MAX = 300;

/** What an earlier turn had already answered, as far as the next one is told of it. */
export function clipContinueFrom(value: unknown): string {
  return cutPoints(isAbsent(value) ? '' : String(value), CONTINUE_FROM_MAX);
}

/** The files that an earlier turn had already written: relative paths that stay in the workspace, each once. */
export function cleanContinuePaths(value: unknown): string[] {
  const paths = new Set<string>();
  for (const entry of Array.isArray(value) ? value : []) {
    if (typeof entry !== 'string') continue;
    const path = entry
      .trim()
      .replaceAll('\\', '/')
      .replace(/^(\.\/)+/, '');
    if (path && [...path].length <= CONTINUE_PATH_MAX && staysInside(path)) paths.add(path);
    if (paths.size === CONTINUE_PATHS_MAX) break;
  }
  return [...paths];
}

function staysInside(path: string): boolean {
  return !/^\/|^[a-z]:|[\0-\x1f\x7f]/i.test(path) && !path.split('/').includes('..');
}
