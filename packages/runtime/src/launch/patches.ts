/*
 * Turns the options of one turn into the patch files that shape a run of the agent, and collects
 * how long each tool may take. writePatches calls the builders in a fixed order, tools, model,
 * persona, then builtin abilities, and that order decides which patch wins. Each builder returns
 * YAML text, which goes to disk through the run's PatchFiles and so disappears with the run; the
 * shared builtin patch is written separately. A builder reports trouble by throwing, and
 * writePatches turns that into a warning so that the remaining patches are still written.
 */
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot, describeError, installPath, installRoot, isRecord, readJson, textOf } from '#common';
import type { BuiltinConfig } from '#contracts/abilities';
import { gatewayBase, missingWorkspace } from '#profile';
import { readEngineRows } from '../builtin-plugins/agent-rows.ts';
import { buildBuiltinPatch, writeBuiltinPatch } from '../builtin-plugins/patch.ts';
import { readBuiltinConfig } from '../builtin-plugins/settings.ts';
import { loadPlugins } from '../plugins/library.ts';
import { assemblePatches, assemblePersona, toolTimeout } from '../plugins/mount.ts';
import { selectPlugins } from '../plugins/select.ts';
import type { TurnOptions } from '../turn/options.ts';
import { resolveNode } from './agent.ts';
import type { PatchFiles } from './patch-files.ts';
import { DELIVERY, PLAN_FIRST, workspaceMissing } from './persona-sections.ts';
import { yamlBlock, yamlText } from './yaml.ts';

export interface TurnPatches {
  /** In the order in which the agent runtime applies them: the last one that names a row wins. */
  files: string[];
  /** How long a call of each tool may take, in milliseconds. */
  toolLimits: Map<string, number>;
}

/** Writes what shapes one run of the agent runtime. A patch that fails is warned of, and the run does without it. */
export function writePatches(turn: TurnOptions, out: PatchFiles): TurnPatches {
  const patches: TurnPatches = { files: [], toolLimits: new Map() };
  // Adds a file only once it has been written. A null means that there is nothing to say and
  // passes without a warning; an error costs this one patch.
  const add = (warning: string, write: () => string | null) => {
    try {
      const file = write();
      if (file) patches.files.push(file);
    } catch (error) {
      console.warn(`[davudov] ${warning}:`, describeError(error));
    }
  };
  // An absent withTools counts as true; only an explicit false or a plan leaves the tools out.
  if (turn.withTools !== false && !turn.plan) {
    try {
      mountPlugins(turn, out, patches);
    } catch (error) {
      console.warn('[davudov] 插件装配失败，回退到固定补丁:', describeError(error));
      add('固定补丁生成失败，本次没有设备工具', () => out.write('tools', fixedPatch()));
    }
    // Stands outside the try above, so the tool is offered with the plugins and with the fixed
    // patch alike.
    add('present 工具补丁生成失败（交付声明不可用，成果仍可按 write/工作区采集）', () =>
      out.write('tool-present', "- insert:\n    - id: tool-present\n      name: '@vererivi-ru/der-tool-present'\n"),
    );
  }
  add('模型补丁生成失败，使用默认模型', () => {
    const row = modelRow();
    return row && out.write('model', row);
  });
  add('人设补丁生成失败，使用默认人设', () => out.write('persona', personaRow(turn)));
  add('内置能力补丁生成失败，本次按引擎默认能力启动', () => {
    const settings = readBuiltinConfig(installRoot());
    // Both shells share the terminal's limit, in milliseconds: 60 seconds become 60,000. It is set
    // before the patch is written, so it holds even if writing fails.
    for (const tool of ['bash', 'pwsh']) patches.toolLimits.set(tool, settings.terminal.timeoutSec * 1000);
    const rows = readEngineRows(installRoot());
    const file = writeBuiltinPatch(installRoot(), settings, rows);
    // The shared file keeps the saved settings even in a plan turn; the plan's stricter version
    // goes into a file of this run alone, so other runs aren't affected.
    return turn.plan ? out.write('builtin', buildBuiltinPatch(allOff(settings), rows)) : file;
  });
  return patches;
}

/** A plan is made before anything is done. */
function allOff(settings: BuiltinConfig): BuiltinConfig {
  const { subagent, web, terminal, goal } = settings;
  // Spread last, it overrides the saved switch while other values, such as the terminal's timeout,
  // stay. The copies leave the caller's settings unchanged.
  const off = { enabled: false };
  return {
    ...settings,
    subagent: { ...subagent, ...off },
    web: { ...web, ...off },
    terminal: { ...terminal, ...off },
    goal: { ...goal, ...off },
  };
}

/**
 * Loads and selects the plugins, writes one patch for each that assemblePatches returns, and
 * records the tools' limits in the collections that the caller passed in.
 */
function mountPlugins(turn: TurnOptions, out: PatchFiles, { files, toolLimits }: TurnPatches): void {
  const root = installRoot();
  const { plugins, errors } = loadPlugins({ root });
  // An empty list becomes an empty set and selects nothing, whereas an absent list leaves the
  // choice to selectPlugins.
  const enabled = turn.plugins ? new Set(turn.plugins.map(String)) : undefined;
  const { active, disabled } = selectPlugins({ root, plugins, enabled });
  const ctx = {
    appId: turn.appId ?? '',
    sessionId: turn.sessionId ?? '',
    jobId: turn.jobId ?? '',
    dataKey: turn.dataKey ?? '',
    permission: turn.permission ?? '',
    nodeBin: resolveNode(),
    mockBase: gatewayBase(),
  };
  // A plugin may offer only reply modes; it gets no patch here but can still shape the persona.
  const withTools = active.filter((plugin) => plugin.tools.length > 0);
  for (const { pluginId, content } of assemblePatches({ plugins: withTools, ctx })) {
    files.push(out.write(`plugin-${pluginId}`, content));
  }
  for (const plugin of withTools) for (const tool of plugin.tools) toolLimits.set(tool, toolTimeout(plugin));
  // Plugins that are disabled or failed to load are named in one warning and don't stop the
  // others.
  const missing = [...disabled, ...errors].map(({ id, reason }) => `${id}(${reason})`);
  if (missing.length) console.warn(`[davudov] 未挂载插件: ${missing.join(', ')}`);
}

/** One tool server with every tool, for runs that are not put together from the plugins. */
export function fixedPatch(): string {
  // Escapes a value for use within double quotes that are already there: C:\node\node.exe becomes
  // C:/node/node.exe.
  const insideQuotes = (file: string) => yamlText(file.replaceAll('\\', '/')).slice(1, -1);
  // The replacements are functions because a plain string would have sequences such as $& in a
  // path read as patterns.
  return fs
    .readFileSync(path.join(codeRoot, 'packages', 'runtime', 'davudov.patch.yml'), 'utf8')
    .replaceAll('{node}', () => insideQuotes(resolveNode()))
    .replaceAll('{packages}', () => insideQuotes(path.join(codeRoot, 'packages')))
    .replace('http://127.0.0.1:18080', () => insideQuotes(gatewayBase())); // the gateway may listen elsewhere
}

/** The saved model; null leaves the agent runtime's own default. */
function modelRow(): string | null {
  const file = installPath('config', 'model.json');
  if (!fs.existsSync(file)) return null;
  const saved = readJson<Record<string, unknown> | null>(file, null, isRecord);
  // A damaged file is reported through add's warning, unlike a missing one, which is a normal
  // state.
  if (!saved) throw new Error(`${file} 不是合法的 JSON 对象`);
  const model = textOf(saved.model);
  if (!model) return null;
  const provider = textOf(saved.provider) || 'deepseek-official';
  // Both values are quoted, so a line break or dash in a model name stays text and can't begin
  // another row.
  return `- id: agent-default-model\n  config:\n    provider: ${yamlText(provider)}\n    model: ${yamlText(model)}\n`;
}

/**
 * Loads the plugins again instead of sharing mountPlugins' result, so a turn without tools still
 * knows the plugins' modes.
 */
function personaRow({ mode, skills, plan }: TurnOptions): string {
  const root = installRoot();
  // a session that chose its own plugins chose tools: the reply modes stay those of everybody
  const { active } = selectPlugins({ root, plugins: loadPlugins({ root }).plugins });
  const persona = assemblePersona({ root: codeRoot, plugins: active, mode, skills });
  const missing = missingWorkspace();
  // Empty parts are dropped. The plan's instructions come last, after the delivery rules and any
  // notice about the workspace.
  const sections = [persona, DELIVERY, missing && workspaceMissing(missing), plan ? PLAN_FIRST : ''];
  const text = sections.filter(Boolean).join('\n');
  // Six spaces put the text deeper than its key, which keeps every line inside the block; |- drops
  // the final line break.
  return `- id: system-prompt\n  config:\n    personaPrefix: |-\n${yamlBlock(text, 6)}`;
}
