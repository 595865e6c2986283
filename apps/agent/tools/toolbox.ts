import path from 'node:path';
import { isInside, realPath } from '#common/paths';
import { type Profile, packagesOf, rowConfig } from '../profile.ts';
import { listTool } from './files/list.ts';
import { readTool } from './files/read.ts';
import { searchTool } from './files/search.ts';
import { editTool, writeTool } from './files/write.ts';
import { presentTool } from './present.ts';
import { scriptTool } from './scripts.ts';
import type { StartedServer } from './servers/start.ts';
import { toolsOfServers } from './servers.ts';
import { terminalTool } from './terminal.ts';
import type { Tool, Toolbox, Workspace } from './tool.ts';

/** The tools that a profile switches on, for the folder that this process runs in. */
export async function openToolbox(profile: Profile, servers: StartedServer[]): Promise<Toolbox> {
  const workspace = workspaceHere();
  const tools: Tool[] = [];
  if (rowConfig(profile, 'tool-files', {})) {
    tools.push(...[readTool, writeTool, editTool, listTool, searchTool].map((toolFor) => toolFor(workspace)));
  }
  if (packagesOf(profile, 'present').length) tools.push(presentTool(workspace));
  const shell = process.platform === 'win32' ? 'pwsh' : 'bash';
  const sandbox = rowConfig(profile, `${shell}-sandbox`, { timeoutMs: 60_000 });
  if (sandbox && rowConfig(profile, `tool-${shell}`, {})) {
    if (workspace.free) tools.push(terminalTool(workspace.folder, sandbox.timeoutMs));
    else if (canConfine(workspace)) tools.push(scriptTool(workspace.folder, sandbox.timeoutMs));
  }
  const { tools: others, ...rest } = await toolsOfServers(servers, workspace);
  return { ...rest, tools: [...tools, ...others] };
}

/** What a script may reach has no exceptions. An older interpreter would let it use the network. */
function canConfine({ closed }: Workspace): boolean {
  return closed.length === 0 && process.allowedNodeEnvironmentFlags.has('--allow-net');
}

function workspaceHere(): Workspace {
  const { DSH_PERMISSION_MODE, DAVUDOV_CLOSED_FOLDERS = '', DAVUDOV_TMP = '' } = process.env;
  const folder = process.cwd();
  const named = DAVUDOV_CLOSED_FOLDERS.split(path.delimiter).filter(Boolean);
  const home = realPath(folder) ?? folder;
  return {
    folder,
    free: DSH_PERMISSION_MODE === 'danger-full-access',
    // one that lies around the workspace closes nothing in it
    closed: named.flatMap((name) => realPath(name) ?? []).filter((closed) => isInside(home, closed)),
    temporary: (DAVUDOV_TMP && realPath(DAVUDOV_TMP)) || '',
  };
}
