import path from 'node:path';
import type { PluginRecord } from '#contracts/plugins';
import { yamlText } from '../launch/yaml.ts';
import { composePersona, DEFAULT_MODE } from '../modes.ts';

export interface MountContext {
  appId: string;
  sessionId: string;
  jobId: string;
  dataKey: string;
  permission: string;
  /** The program that runs a tool server's entry. */
  nodeBin: string;
  /** The local gateway. */
  mockBase: string;
}

/** One row for the agent runtime. It may hold the turn's data key, so only the owner may read the file it goes into. */
export interface PluginPatch {
  pluginId: string;
  content: string;
}

/** Longest call of one of the plugin's tools. */
export function toolTimeout(plugin: PluginRecord): number {
  const given = plugin.runtime?.timeoutMs;
  return typeof given === 'number' && given > 0 ? given : 30_000;
}

/** One row for each plugin with a tool server: the agent runtime starts each in a process of its own. */
export function assemblePatches({ plugins, ctx }: { plugins: PluginRecord[]; ctx: MountContext }): PluginPatch[] {
  return plugins
    .filter((plugin) => plugin.runtime?.mcp)
    .map((plugin) => ({ pluginId: plugin.id, content: patchRow(plugin, ctx) }));
}

function patchRow(plugin: PluginRecord, ctx: MountContext): string {
  const entry = path.resolve(plugin.dir, plugin.runtime!.mcp!);
  const env = {
    DAVUDOV_MOCK: ctx.mockBase || 'http://127.0.0.1:18080',
    DAVUDOV_APP: ctx.appId || 'demo-app',
    DAVUDOV_PERMISSION: ctx.permission || 'standard',
    DAVUDOV_JOB_ID: ctx.jobId,
    DAVUDOV_SESSION_ID: ctx.sessionId,
    DAVUDOV_DATA_KEY: ctx.dataKey,
  };
  return `\
- insert:
    - id: mcp-${plugin.id}
      name: '@vererivi-ru/der-mcp-client'
      config:
        serverName: davudov-${plugin.id}
        transport: stdio
        command: ${yamlPath(ctx.nodeBin || process.execPath)}
        args:
          - ${yamlPath(entry)}
        env:
${Object.entries(env)
  .filter(([, value]) => value)
  .map(([name, value]) => `          ${name}: ${yamlText(value)}\n`)
  .join('')}\
        toolCallTimeoutMs: ${toolTimeout(plugin)}
`;
}

function yamlPath(file: string): string {
  return yamlText(file.replaceAll('\\', '/'));
}

export interface PersonaAssembly {
  root: string;
  /** The plugins whose reply modes count. Without one that provides any, the persona has no mode. */
  plugins?: PluginRecord[];
  mode?: string;
  skills?: string[];
}

export function assemblePersona({ root, plugins = [], mode, skills }: PersonaAssembly): string {
  const hasModes = plugins.some((plugin) => plugin.modes.length > 0);
  return composePersona({ root, mode: hasModes ? mode || DEFAULT_MODE : '', skills });
}
