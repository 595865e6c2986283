import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { installPath, installRoot, isRecord, readJson, textOf } from '#common';
import { variable } from './variables.ts';

export const USER_DATA_APP_DIR = 'Tarnello';

/** The folder of this user's own settings; an upgrade of the client leaves it alone. */
export function userDataRoot(): string {
  const named = variable('DAVUDOV_USERDATA');
  if (named) return path.resolve(named);
  const above = variable('APPDATA') || variable('XDG_CONFIG_HOME') || path.join(os.homedir(), '.config');
  return path.join(above, USER_DATA_APP_DIR);
}

/** The folder that the agent works in. */
export function readWorkspaceDir(): string {
  const named = process.env.DAVUDOV_WORKSPACE;
  if (named && ensureFolder(named)) return path.resolve(named);
  const chosen = chosenWorkspace();
  if (chosen && fs.existsSync(chosen)) return path.resolve(chosen);
  const usual = usualWorkspace();
  return ensureFolder(usual) ? usual : installRoot();
}

/**
 * Whether the folder is there that was named or chosen for the agent's work. It may lie on a drive that is not plugged
 * in; the agent then works elsewhere.
 */
export function isWorkspaceThere(): boolean {
  return fs.existsSync(process.env.DAVUDOV_WORKSPACE || chosenWorkspace() || usualWorkspace());
}

/** The folder that the user chose, while the agent has to work elsewhere because it isn't there; empty else. */
export function missingWorkspace(): string {
  const chosen = process.env.DAVUDOV_WORKSPACE ? '' : chosenWorkspace();
  return fs.existsSync(chosen) ? '' : chosen;
}

function chosenWorkspace(): string {
  return textOf(readJson<Record<string, unknown>>(installPath('config', 'workspace.json'), {}, isRecord).path);
}

function usualWorkspace(): string {
  return path.join(os.homedir(), 'DavudovTarnello', 'workspace');
}

/** Where the agent runtime that this client starts keeps its sessions and its own settings. */
export function agentHome(): string {
  return path.resolve(process.env.DAVUDOV_DSH_HOME || installPath('dsh-home'));
}

/** Whether a folder is there, creating it when missing. */
export function ensureFolder(folder: string): boolean {
  try {
    fs.mkdirSync(folder, { recursive: true });
    return true;
  } catch {
    return false;
  }
}
