import fs from 'node:fs';
import path from 'node:path';
import { USER_FOLDERS } from '../updater/disk.ts';
import { readDocument, writeDocument } from '../updater/files.ts';

/** The installed program. */
export const appFolder = (installDir: string) => path.join(installDir, 'resources', 'app');

/** Copies the installed program, without the user's data, and gives the copy's folder. Older copies go first. */
export function takeSnapshot(
  installDir: string,
  rollbackDir: string,
  about: { targetVersion: string; previousVersion?: string; at: number },
): string {
  pruneSnapshots(rollbackDir);
  const time = new Date(about.at).toISOString().replace(/[:.]/g, '-');
  const folder = path.join(rollbackDir, `${about.targetVersion}-${time}`);
  const app = appFolder(installDir);
  const left = USER_FOLDERS.map((name) => path.join(app, name));
  fs.mkdirSync(folder, { recursive: true });
  copyFolder(app, path.join(folder, 'app'), (source) => !left.includes(source));
  writeDocument(path.join(folder, 'meta.json'), about);
  return folder;
}

/** Deletes every copy but the one named. */
export function pruneSnapshots(rollbackDir: string, keep = ''): void {
  for (const name of fs.existsSync(rollbackDir) ? fs.readdirSync(rollbackDir) : []) {
    if (name !== keep) removeQuietly(path.join(rollbackDir, name));
  }
}

/** The plugins that come with the client. Every other one belongs to this installation. */
const OWN_PLUGINS = ['app-tools', 'ask-user', 'device-read', 'device-write', 'reply-modes'];

/**
 * What belongs to this installation survives an upgrade: files in `config/` that the new version doesn't bring along,
 * and the plugins that were added here, from the plugin market or by hand.
 */
export function keepOwnFiles(installDir: string, snapshot: string): void {
  const [before, app] = [path.join(snapshot, 'app'), appFolder(installDir)];
  const plugins = path.join(before, 'plugins');
  const added = (fs.existsSync(plugins) ? fs.readdirSync(plugins) : []).filter((id) => !OWN_PLUGINS.includes(id));
  for (const name of ['config', ...added.map((id) => path.join('plugins', id))]) {
    const [source, target] = [path.join(before, name), path.join(app, name)];
    if (name !== 'config' && fs.existsSync(target)) continue; // a newer version of it, whole
    if (fs.existsSync(source)) fs.cpSync(source, target, { recursive: true, verbatimSymlinks: true, force: false });
  }
  keepPluginChoice(before, app);
}

/** Plugins that the user switched off stay off. Those that came with the new version begin as it has them. */
function keepPluginChoice(before: string, app: string): void {
  const [old, current] = [before, app].map((folder) => path.join(folder, 'config', 'plugins.json')) as [string, string];
  const [chosen, shipped] = [old, current].map((file) => readDocument(file)?.enabled);
  if (!Array.isArray(chosen) || !Array.isArray(shipped)) return;
  const added = shipped.filter((id) => !fs.existsSync(path.join(before, 'plugins', String(id))));
  writeDocument(current, { ...readDocument(current), enabled: [...new Set([...chosen, ...added])] });
}

export function copyFolder(from: string, to: string, filter?: (source: string) => boolean): void {
  fs.cpSync(from, to, { recursive: true, verbatimSymlinks: true, filter });
}

export function removeQuietly(place: string): void {
  try {
    fs.rmSync(place, { recursive: true, force: true, maxRetries: 3 });
  } catch {} // something still has it open
}
