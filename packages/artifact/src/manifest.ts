import fs from 'node:fs';
import { decodeText } from '#common';

/** What a package's manifest says. People write it by hand, on Windows in whatever encoding their editor chose. */
export function parseManifest(bytes: Uint8Array): unknown {
  return JSON.parse(decodeText(bytes));
}

/** The same of a package that is unpacked; undefined when it has no manifest that can be read. */
export function readManifest(file: string): unknown {
  try {
    return parseManifest(fs.readFileSync(file));
  } catch {
    return undefined;
  }
}
