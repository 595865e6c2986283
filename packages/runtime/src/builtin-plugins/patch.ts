/*
 * Turns the settings of the built-in abilities into a YAML patch for the agent runtime, and tells
 * which settings the installed runtime can't follow. Both the patch and the notices validate the
 * input again, so they accept anything and work on a complete configuration. They also take the
 * same probed rows: where a row is missing, the patch leaves it out and the notices give the
 * reason.
 */
import path from 'node:path';
import { replaceFile } from '#common';
import type { BuiltinConfig, BuiltinNotice, EngineRows } from '#contracts/abilities';
import { DEFAULT_ENGINE_ROWS } from './agent-rows.ts';
import { PROVIDERS, validateBuiltinConfig } from './settings.ts';

export function patchPath(root: string): string {
  return path.join(root, 'dsh-home', 'builtin.patch.yml');
}

/**
 * To a YAML parser these lines are comments. The text is constant, with no time or path in it, so
 * equal settings still give an equal patch.
 */
const HEAD = `\
# Tarnello 内置能力（DSH）补丁 —— 由「设置 → 内置能力」生成，请勿手改。
#
# 覆写 dsh-base 里 subagent / web / *-sandbox 三组行；config 是整行替换，
# 所以 web 行的两个提供方必须同时在这里出现。

`;

/**
 * The settings as a patch for the agent runtime. The same settings give the same text, so that a stored patch can be
 * compared. A patch replaces a row's configuration whole, and a row that the runtime lacks must not be named.
 */
export function buildBuiltinPatch(input: unknown, rows: Partial<EngineRows> = DEFAULT_ENGINE_ROWS): string {
  const { config } = validateBuiltinConfig(input);
  const { subagent, web, terminal } = config;
  // The lookup can't miss: validation leaves either a key of PROVIDERS or the default here.
  const provider = PROVIDERS[web.provider]!;
  // Settings count in seconds and the row in milliseconds, so 60 becomes 60000. The object serves
  // both shells, of which the platform uses one.
  const timeout = { timeoutMs: terminal.timeoutSec * 1000 };
  return [
    HEAD,
    configRow('subagent', {
      maxDepth: subagent.enabled ? subagent.maxDepth : 0,
      maxActiveSubagents: subagent.maxActive,
    }),
    configRow('web', { searchProvider: provider.search, fetchProvider: provider.fetch }),
    configRow('bash-sandbox', timeout),
    configRow('pwsh-sandbox', timeout),
    ...(web.enabled ? [] : [switchedOff('关闭网页搜索与获取：模型看不到 web_search / web_fetch', 'tool-web')]),
    ...(terminal.enabled
      ? []
      : [switchedOff('关闭终端：两个平台的命令工具都禁掉（Windows 实际用 pwsh）', 'tool-bash', 'tool-pwsh')]),
    ...(rows.goal === true ? [goalRows(config.goal)] : []),
    ...(rows.schedule === true && !config.schedule.enabled
      ? [
          switchedOff(
            '关闭引擎自带调度：禁 schedule 与 tool-schedule（本机网关调度器由设置页单独控制）',
            'schedule',
            'tool-schedule',
          ),
        ]
      : []),
  ].join('');
}

/**
 * To be called only when the runtime has the goal rows. Switched off, all three are disabled
 * together; otherwise just the limit of rounds is set.
 */
function goalRows(goal: BuiltinConfig['goal']): string {
  if (!goal.enabled) {
    return switchedOff(
      '关闭目标：三行一起禁（服务/工具/续轮驱动器），模型看不到 get_goal / create_goal / update_goal',
      'tool-goal',
      'command-goal',
      'goal-round-driver',
    );
  }
  const why = '# 目标：覆写 dsh-goal 的轮数上限（默认 256 → 产品默认 8）\n';
  return why + configRow('goal', { defaultMaxGoalRounds: goal.maxRounds });
}

/**
 * Values go in unquoted, which suits the integers and plain provider names passed here. A text
 * with a colon and a space, or with a #, would need quotes.
 */
function configRow(id: string, config: Record<string, string | number>): string {
  const lines = Object.entries(config).map(([name, value]) => `    ${name}: ${value}\n`);
  return `- id: ${id}\n  config:\n${lines.join('')}`;
}

/**
 * The reason becomes a YAML comment, so it must stay on one line.
 */
function switchedOff(why: string, ...ids: string[]): string {
  return `# ${why}\n${ids.map((id) => `- id: ${id}\n  disabled: true\n`).join('')}`;
}

export function writeBuiltinPatch(
  root: string,
  config: unknown,
  rows: Partial<EngineRows> = DEFAULT_ENGINE_ROWS,
): string {
  const file = patchPath(root);
  replaceFile(file, buildBuiltinPatch(config, rows), { flush: false }); // written anew before every turn
  return file;
}

/** What the installed agent runtime can't do of the settings. */
export function capabilityNotices(input: unknown, rows: Partial<EngineRows> = DEFAULT_ENGINE_ROWS): BuiltinNotice[] {
  const { config } = validateBuiltinConfig(input);
  const notices: BuiltinNotice[] = [];
  // Reported whether or not the goal is enabled, as the patch names no goal row in either case.
  if (rows.goal !== true) {
    notices.push({
      field: 'goal',
      level: 'warn',
      message: '当前引擎版本不支持（headless 配置里没有 goal 行），目标设置已跳过；对话不受影响。',
    });
  }
  // Nothing is lost when the schedule is switched off anyway, so the notice is left out then.
  if (config.schedule.enabled && rows.schedule !== true) {
    notices.push({
      field: 'schedule',
      level: 'warn',
      message:
        '当前引擎版本不支持引擎内调度（headless 无 schedule 行），定时任务已改由本机网关执行，DSH 补丁里已跳过该行。',
    });
  }
  return notices;
}
