import path from 'node:path';
import { isRecord, readJson, textOf } from '#common';

/** The client's version, as its build wrote it down; "0.0.0" when nothing says it. */
export function readAppVersion(rootDir: string): string {
  for (const folder of [rootDir, path.join(rootDir, 'resources', 'app')]) {
    const found = readJson<Record<string, unknown>>(path.join(folder, 'version.json'), {}, isRecord);
    if (/^\d+\.\d+\.\d+/.test(textOf(found.version))) return textOf(found.version);
  }
  return '0.0.0';
}
