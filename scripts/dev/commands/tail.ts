import fs from 'node:fs';

/** The end of a text file; empty when it can't be read. */
export function lastLines(file: string, count: number): string {
  try {
    const lines = fs.readFileSync(file, 'utf8').split(/\r?\n/);
    if (!lines.at(-1)) lines.pop(); // what follows the last line feed is no line
    return lines.slice(-count).join('\n');
  } catch {
    return '';
  }
}
