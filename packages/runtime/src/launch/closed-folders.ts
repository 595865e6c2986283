import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { codeRoot, installRoot, isFile } from '#common';
import { agentHome, userDataRoot } from '#profile';

/** What stands in the client's folder: its data, and all that comes with it, which runs or is read at the next start. */
const OWN = [
  '*', // settings of programs, npm's among them, and what a terminal would take for the npm that starts the client
  ...['config', 'var', 'keys', 'dsh-home', 'dsh', 'runtime', 'node_modules', 'node_modules.next'],
  ...['connectors', 'docs', 'packages', 'packaging', 'plugins', 'scripts', 'services', 'templates', 'tests', 'tools'],
  ...['ARCHITECTURE.md', 'CHANGELOG.md', 'README.md', 'biome.json', 'modules.json', 'tsconfig.json', 'version.json'],
  ...['package.json', 'package-lock.json'],
  // apps of the user may stand beside its own; what an app imports is looked for in the folder around it too
  ...['agent', 'desktop', 'web', 'package.json', 'node_modules'].map((name) => `apps/${name}`),
  // nobody delivers these, but npm would follow them
  ...['npm-shrinkwrap.json', 'binding.gyp'],
];

/** What runs when the user signs in, opens a terminal or starts a program, and where programs keep their settings. */
const AT_HOME = [
  ...['*', 'node_modules', ...ofSystem()],
  ...['.config', '.local', '.ssh', '.davudov', '.dsh'], // these stay closed when they are the workspace themselves
];

function ofSystem(): string[] {
  if (process.platform === 'darwin') return ['Library', 'bin'];
  if (process.platform !== 'win32') return ['bin', 'snap'];
  const documents = ['Documents', 'OneDrive/Documents', 'OneDrive/文档'];
  return ['AppData', ...documents.flatMap((folder) => [`${folder}/WindowsPowerShell`, `${folder}/PowerShell`])];
}

/**
 * Files and folders that an agent with ordinary access never gets into, though its workspace may lie around them: with
 * what is in them it could approve its own writes, or have its code run by the client, or by the system when the user
 * signs in. The user's uploads and apps, and what the agent made, may lie among them, so the client's folder isn't closed
 * as a whole.
 */
export function closedFolders(): string[] {
  const home = os.homedir();
  return [
    ...[...new Set([installRoot(), codeRoot])].flatMap((root) => OWN.map((name) => path.join(root, name))),
    ...[agentHome(), userDataRoot()],
    ...AT_HOME.map((name) => path.join(home, name)),
    ...settingsElsewhere(home),
    // the keys that programs were started with, and what the system runs for a user who is signed in
    ...(process.platform === 'linux' ? ['/proc', '/run'] : []),
  ];
}

/** Many keep the settings of their programs in a folder of their own, with a link to each from where it is looked for. */
function settingsElsewhere(home: string): string[] {
  try {
    return fs
      .readdirSync(home, { withFileTypes: true })
      .filter((entry) => entry.isSymbolicLink() && entry.name.startsWith('.') && isFile(path.join(home, entry.name)))
      .map(({ name }) => fs.realpathSync(path.join(home, name)));
  } catch {
    return []; // a service's user may have no home
  }
}
