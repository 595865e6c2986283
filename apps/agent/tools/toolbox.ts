/*
 * Gathers the tools of a turn from the rows of its profile and from its tool servers. The
 * workspace is worked out first, from the working directory and the environment, because file
 * tools and server tools alike are given it. Its permissions then decide whether commands run in a
 * terminal or as confined scripts.
 */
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
  const { tools: others, failures, close } = await toolsOfServers(servers, workspace);
  const tools: Tool[] = [];
  if (rowConfig(profile, 'tool-files', {})) {
    tools.push(...[readTool, writeTool, editTool, listTool, searchTool].map((toolFor) => toolFor(workspace)));
  }
  if (packagesOf(profile, 'present').length) tools.push(presentTool(workspace));
  const shell = process.platform === 'win32' ? 'pwsh' : 'bash';
  const sandbox = rowConfig(profile, `${shell}-sandbox`, { timeoutMs: 60_000 });
  // Both rows are needed: one brings the time limit, the other switches the tool on. Full access
  // gets the terminal; without it, a closed folder inside the workspace rules scripts out, and the
  // reason joins the servers' failures.
  if (sandbox && rowConfig(profile, `tool-${shell}`, {})) {
    if (workspace.free) tools.push(terminalTool(workspace.folder, sandbox.timeoutMs));
    else if (workspace.closed.length) failures.push(NO_SCRIPTS);
    else if (CAN_CONFINE) tools.push(scriptTool(workspace, sandbox.timeoutMs));
  }
  return { tools: [...tools, ...others], failures, close };
}

/** What a script may reach has no exceptions. */
const NO_SCRIPTS =
  'script（工作区里有系统或客户端自己的文件夹，所以不能运行脚本；用户可以在设置里把工作区换成一个普通文件夹）';
/** An older interpreter would let a script use the network. */
const CAN_CONFINE = process.allowedNodeEnvironmentFlags.has('--allow-net');

function workspaceHere(): Workspace {
  const { DSH_PERMISSION_MODE, DAVUDOV_CLOSED_FOLDERS = '', DAVUDOV_TMP = '', PWD = '' } = process.env;
  const folder = process.cwd();
  // Splitting an empty text gives one empty piece, which the filter drops. With the workspace at
  // `/data/work`, a closed `/data/work/app` is kept below and `/data` is not.
  const named = DAVUDOV_CLOSED_FOLDERS.split(path.delimiter).filter(Boolean);
  // Real paths are compared from here on, so that a link to the workspace counts as the workspace.
  const home = realPath(folder) ?? folder;
  return {
    folder,
    named: path.isAbsolute(PWD) && realPath(PWD) === home ? PWD : folder,
    free: DSH_PERMISSION_MODE === 'danger-full-access',
    // one that lies around the workspace closes nothing in it
    closed: named.flatMap((name) => realPath(name) ?? []).filter((closed) => isInside(home, closed)),
    temporary: (DAVUDOV_TMP && realPath(DAVUDOV_TMP)) || '',
  };
}
