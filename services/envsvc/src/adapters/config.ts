import path from 'node:path';
import { replaceFile } from '#common';
import type { VmRecord } from '#contracts/environments';

/** The back end that runs where an app has no code of its own. */
export const EXAMPLE = path.resolve(import.meta.dirname, '../../examples/hello-app.mjs');

export const FIRST_VERSION = '1.0.0';

/** Tells the back end, in its state folder, what it is. */
export function writeConfig(stateDir: string, vm: VmRecord): void {
  const { appId, appVersion, image, purpose } = vm;
  const config = { appId, appVersion: appVersion || FIRST_VERSION, image, purpose, at: new Date().toISOString() };
  replaceFile(path.join(stateDir, 'config.json'), JSON.stringify(config, null, 2), { flush: false });
}
