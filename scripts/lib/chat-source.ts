import fs from 'node:fs';
import path from 'node:path';

/** Where the chat page's modules lie, seen from the folder that the web server hands out. */
const FOLDER = '../pages/chat';

/** The modules of the chat page, by their paths from the web public folder: the entry first, then folder by folder. */
export function chatModules(webPublicDir: string): string[] {
  const names = fs
    .globSync('**/*.ts', { cwd: path.join(webPublicDir, FOLDER) })
    .map((name) => name.replaceAll('\\', '/'));
  const modules = names.filter((name) => name !== 'main.ts' && !/\.(test|fixture)\.ts$/.test(name)).sort();
  return ['main.ts', ...modules].map((name) => `${FOLDER}/${name}`);
}

/** The chat page's script as one text, for checks that look at all of it. */
export function readChatSource(webPublicDir: string): string {
  return chatModules(webPublicDir)
    .map((name) => fs.readFileSync(path.join(webPublicDir, name), 'utf8'))
    .join('\n');
}
