import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { codeRoot, installRoot } from '#common';
import { agentHome, userDataRoot } from '#profile';

/** The endings that a terminal on Windows adds to the name of a program by itself. */
const PROGRAMS = ['com', 'exe', 'bat', 'cmd', 'vbs', 'vbe', 'js', 'jse', 'wsf', 'wsh', 'msc'];

/** What stands in the client's folder: its data, and all that comes with it, which runs or is read at the next start. */
const OWN = [
  ...['config', 'var', 'keys', 'dsh-home', 'dsh', 'runtime', 'node_modules', 'node_modules.earlier'],
  ...['connectors', 'docs', 'packages', 'packaging', 'plugins', 'scripts', 'services', 'templates', 'tests', 'tools'],
  ...['ARCHITECTURE.md', 'CHANGELOG.md', 'README.md', 'biome.json', 'modules.json', 'tsconfig.json', 'version.json'],
  ...['package.json', 'package-lock.json'],
  // apps of the user may stand beside its own; what an app imports is looked for in the folder around it too
  ...['agent', 'desktop', 'web', 'package.json', 'node_modules'].map((name) => `apps/${name}`),
  // nobody delivers these, but npm would follow them
  ...['npm-shrinkwrap.json', 'binding.gyp'],
  // nor these, which a terminal on Windows would take for those that start the client and renew it
  ...['npm', 'node', 'git'].flatMap((name) => PROGRAMS.map((ending) => `${name}.${ending}`)),
];

/** What runs when the user signs in or opens a terminal, where there is none yet. */
const AT_SIGN_IN = [
  ...['.profile', '.bash_profile', '.bash_login', '.bashrc', '.bash_aliases'],
  ...['.zshenv', '.zprofile', '.zshrc', '.zlogin', '.xprofile', '.xsession', '.xsessionrc', '.gnomerc'],
  ...['.config', '.local', '.ssh', '.davudov', '.dsh', 'Library/LaunchAgents'],
  'AppData', // on Windows all of it lies there
];

/**
 * Files and folders that an agent with ordinary access never gets into, though its workspace may lie around them: with
 * what is in them it could approve its own writes, or have its code run by the client, or by the system when the user
 * signs in. The user's uploads and apps, and what the agent made, may lie among them, so the client's folder isn't closed
 * as a whole.
 */
export function closedFolders(): string[] {
  const installed = [...new Set([installRoot(), codeRoot])].flatMap((root) =>
    [...OWN, ...hiddenIn(root)].map((name) => path.join(root, name)),
  );
  const home = os.homedir();
  const ofUser = [...AT_SIGN_IN, ...hiddenIn(home)].map((name) => path.join(home, name));
  return [...installed, agentHome(), userDataRoot(), ...ofUser];
}

/** Settings of programs, for the most part; npm's among them, even where there are none yet. */
function hiddenIn(root: string): string[] {
  const there = fs.existsSync(root) ? fs.readdirSync(root).filter((name) => name.startsWith('.')) : [];
  return [...new Set(['.npmrc', '.git', ...there])];
}
