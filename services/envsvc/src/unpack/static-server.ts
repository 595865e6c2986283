import fs from 'node:fs';
import path from 'node:path';

const TEMPLATE = path.join(import.meta.dirname, 'static-server.mjs');

/** The program that serves the pages of an app without a back end of its own. It needs nothing but `node`. */
export function staticServerScript(app: { appId: string; version: string; entry: string }): string {
  const { appId, version, entry } = app;
  const line = `const app = ${JSON.stringify({ appId, version, entry })};`;
  return fs.readFileSync(TEMPLATE, 'utf8').replace(/^const app = .*$/m, () => line);
}
