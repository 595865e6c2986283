import path from 'node:path';
import { pluginAuditFile } from '../plugins/audit.ts';

/** Where the plugin market keeps its things under the install root. */
export function marketPaths(root: string) {
  const state = path.join(root, 'var', 'plugin-market');
  return {
    plugins: path.join(root, 'plugins'),
    /** Unpacked packages and replaced folders, for the length of one installation. */
    staging: path.join(root, 'plugins', '.staging'),
    state,
    indexCache: path.join(state, 'index.json'),
    installed: path.join(state, 'installed.json'),
    audit: pluginAuditFile(root),
    trustPub: path.join(root, 'config', 'plugin-market.pem'),
  };
}
