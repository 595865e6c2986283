import path from 'node:path';
import { installPath, withoutSecrets } from '#common';
import type { AgentEnvironment } from '#contracts/agent-runtime';
import { agentHome, ensureFolder, gatewayBase } from '#profile';
import { DEFAULT_MODE, resolveMode } from '../modes.ts';
import type { FileAccess, TurnOptions } from '../turn/options.ts';
import { type AgentEntry, resolveApiKey, resolveDsh, resolveModelConfig, resolveNode } from './agent.ts';
import { closedFolders } from './closed-folders.ts';
import { patchFiles } from './patch-files.ts';
import { writePatches } from './patches.ts';

/** One run of the agent runtime, ready to start. */
export interface Launch {
  nodeBin: string;
  args: string[];
  dsh: AgentEntry;
  /** Where the agent runtime keeps its sessions. */
  dshHome: string;
  env: NodeJS.ProcessEnv;
  /** Empty when there is none; then the run must not start. */
  apiKey: string;
  /** How long a call of each tool may take, and so be silent, in milliseconds. */
  toolLimits: Map<string, number>;
  /** Removes the run's patch files, once it has ended. */
  discard(): void;
}

/** One run for a turn. `extraArgs` stand before the message on the command line. */
export function buildLaunch(
  message: string,
  appId: string,
  extraArgs: string[] = [],
  sessionId = '',
  permission = 'standard',
  dataKey = '',
  fileAccess: FileAccess = 'workspace',
  jobId = '',
  options: Pick<TurnOptions, 'mode' | 'withTools' | 'plan' | 'skills' | 'plugins'> = {},
): Launch {
  const mode = resolveMode(options.mode) ?? DEFAULT_MODE;
  const turn: TurnOptions = { ...options, message, appId, sessionId, permission, dataKey, fileAccess, jobId, mode };
  const dsh = resolveDsh();
  const apiKey = resolveApiKey();
  const dshHome = agentHome();
  ensureFolder(dshHome);
  const patches = patchFiles();
  const { files, toolLimits } = writePatches(turn, patches);
  const text = message.replaceAll('\0', ''); // an argument ends at one
  const args = [
    dsh.bin,
    ...['--profile', 'headless', ...files.flatMap((file) => ['--patch', file])],
    ...(sessionId ? ['--session-id', sessionId] : []),
    ...extraArgs,
    // a message that begins with a dash would be read as an option
    text.startsWith('-') ? ` ${text}` : text,
  ];
  const env = environmentOf(turn, apiKey, dshHome);
  return { nodeBin: resolveNode(), args, dsh, dshHome, env, apiKey, toolLimits, discard: patches.discard };
}

/** The gateway's own environment without the operator's secrets, and what this turn may do. The tool servers inherit it. */
function environmentOf(turn: TurnOptions, apiKey: string, dshHome: string): NodeJS.ProcessEnv {
  const { baseUrl } = resolveModelConfig();
  // a folder of its own keeps the sandbox's lock files away from those that other programs left behind
  const tmp = installPath('var', 'tmp');
  const full = turn.fileAccess === 'full';
  const own: AgentEnvironment = {
    DAVUDOV_AGENT_TOOLS: turn.plan || turn.withTools === false ? 'none' : 'all',
    DAVUDOV_CLOSED_FOLDERS: full ? '' : closedFolders().join(path.delimiter),
  };
  return {
    ...withoutSecrets(),
    DEEPSEEK_API_KEY: apiKey,
    ...(baseUrl && { DEEPSEEK_BASE_URL: baseUrl }),
    ...(ensureFolder(tmp) && { TEMP: tmp, TMP: tmp, DAVUDOV_TMP: tmp }),
    DAVUDOV_APP: turn.appId || 'demo-app',
    DAVUDOV_PERMISSION: turn.permission || 'standard',
    DSH_PERMISSION_MODE: full ? 'danger-full-access' : 'workspace-write',
    ...own,
    ...(turn.dataKey && { DAVUDOV_DATA_KEY: turn.dataKey }),
    DAVUDOV_MOCK: gatewayBase(),
    DSH_HOME: dshHome,
  };
}
