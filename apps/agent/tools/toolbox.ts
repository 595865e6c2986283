import { type Profile, packagesOf, rowConfig } from '../profile.ts';
import { fileTools } from './files.ts';
import { presentTool } from './present.ts';
import { terminalTool } from './terminal.ts';
import type { Tool, Toolbox } from './tool.ts';

/** The tools that a profile switches on, for the folder that this process runs in. */
export async function openToolbox(profile: Profile): Promise<Toolbox> {
  const workspace = { folder: process.cwd(), free: process.env.DSH_PERMISSION_MODE === 'danger-full-access' };
  const tools: Tool[] = [];
  if (rowConfig(profile, 'tool-files', {})) tools.push(...fileTools(workspace));
  if (packagesOf(profile, 'present').length) tools.push(presentTool(workspace));
  const shell = process.platform === 'win32' ? 'pwsh' : 'bash';
  const sandbox = rowConfig(profile, `${shell}-sandbox`, { timeoutMs: 60_000 });
  if (workspace.free && sandbox && rowConfig(profile, `tool-${shell}`, {})) {
    tools.push(terminalTool(workspace.folder, sandbox.timeoutMs));
  }
  const servers = packagesOf(profile, 'servers');
  if (!servers.length) return { tools, failures: [], close: async () => {} };
  const { startServers } = await import('./servers.ts');
  const started = await startServers(servers);
  return { ...started, tools: [...tools, ...started.tools] };
}
