import fs from 'node:fs';
import path from 'node:path';

/** Whether a path lies in a folder (the folder itself counts), judged by path parts, never by a text prefix. */
export function isInside(folder: string, target: string): boolean {
  const relative = path.relative(path.resolve(folder), path.resolve(target));
  return relative === '' || (relative !== '..' && !relative.startsWith(`..${path.sep}`) && !path.isAbsolute(relative));
}

/**
 * The absolute path of a name inside a folder, or null when the name leads out of it, also through a link.
 * The target need not exist: then the nearest folder above it that does is what must lie inside.
 */
export function resolveInside(folder: string, name: string): string | null {
  if (name.includes('\0')) return null;
  const target = path.resolve(folder, name);
  if (!isInside(folder, target)) return null;
  // behind a colon Windows takes the kind of stream, so that `a.js::$DATA` is another name of `a.js`
  if (process.platform === 'win32' && path.relative(folder, target).includes(':')) return null;
  const [home, real] = [realPath(folder), realPath(target)];
  return home !== null && real !== null && isInside(home, real) ? target : null;
}

/**
 * Where a path leads behind its links; of one that doesn't exist, the part that does. Null for a link to nothing:
 * whoever writes through it creates a file wherever it points.
 */
export function realPath(target: string): string | null {
  try {
    return fs.realpathSync.native(target); // Windows knows a file by several names, and this gives the one
  } catch {
    if (isLink(target)) return null;
    const above = path.dirname(target);
    if (above === target) return target;
    const real = realPath(above);
    return real && path.join(real, path.basename(target));
  }
}

function isLink(target: string): boolean {
  try {
    return fs.lstatSync(target).isSymbolicLink();
  } catch {
    return false;
  }
}
