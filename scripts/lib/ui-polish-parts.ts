import fs from 'node:fs';
import path from 'node:path';

/** The parts of the component style sheet, in the order in which every page links them. */
export const UI_POLISH_PARTS: string[] = ['tokens', 'base', 'blocks'].map((name) => `css/${name}.css`);

/** The component style sheet as one text, for checks that look at all of it. The parts are there once pages are built. */
export function readUiPolish(webPublicDir: string): string {
  return UI_POLISH_PARTS.map((name) => fs.readFileSync(path.join(webPublicDir, name), 'utf8')).join('');
}
