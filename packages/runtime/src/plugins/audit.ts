import path from 'node:path';
import { appendLine } from '#common';

export function pluginAuditFile(root: string): string {
  return path.join(root, 'var', 'plugins', 'audit.jsonl');
}

/** Notes who changed which plugin. False when that failed: the change itself stays. */
export function recordPluginChange(root: string, change: object): boolean {
  try {
    appendLine(pluginAuditFile(root), { ts: new Date().toISOString(), ...change });
    return true;
  } catch {
    return false;
  }
}
