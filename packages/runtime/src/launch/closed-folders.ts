import os from 'node:os';
import path from 'node:path';
import { codeRoot, installRoot } from '#common';
import { agentHome, userDataRoot } from '#profile';

/** Program and data of the client. Apps of the user may stand beside its own. */
const OWN = [
  ...['config', 'var', 'dsh-home', 'plugins', 'dsh', 'runtime'],
  ...['packages', 'services', 'scripts', 'templates', 'node_modules', 'apps/agent', 'apps/desktop', 'apps/web'],
];

/**
 * Folders that an agent with ordinary access never gets into, though its workspace may lie around them: with what is in
 * them it could approve its own writes.
 */
export function closedFolders(): string[] {
  const installed = [...new Set([installRoot(), codeRoot])].flatMap((root) => OWN.map((name) => path.join(root, name)));
  const ofUser = ['.davudov', '.dsh'].map((name) => path.join(os.homedir(), name));
  return [...installed, agentHome(), userDataRoot(), ...ofUser];
}
