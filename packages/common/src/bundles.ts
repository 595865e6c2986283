import fs from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { codeRoot } from './install-root.ts';

/** When a program was bundled, and of which files: their names in the project, and how large they were. */
export interface BundleRecord {
  at: number;
  sources: Record<string, number>;
}

export function bundleFolder(program: string): string {
  return path.join(codeRoot, 'apps/agent/dist', program);
}

export function recordOf(program: string): string {
  return path.join(bundleFolder(program), 'sources.json');
}

/**
 * Runs a program for which every turn waits. Bundled, it starts in half the time; its source runs where nothing was
 * built, or has changed since.
 */
export async function runBundled(program: string, runSource: () => Promise<unknown>): Promise<void> {
  if (!isCurrent(recordOf(program))) await runSource();
  else await import(pathToFileURL(path.join(bundleFolder(program), 'main.mjs')).href);
}

function isCurrent(record: string): boolean {
  try {
    const { at, sources }: BundleRecord = JSON.parse(fs.readFileSync(record, 'utf8'));
    return Object.entries(sources).every(([name, size]) => {
      const found = fs.statSync(path.join(codeRoot, name));
      return found.size === size && found.mtimeMs < at;
    });
  } catch {
    return false; // nothing was built, or a source is gone
  }
}
