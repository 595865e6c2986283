import type { BuiltinConfig, BuiltinNotice, EngineRows } from '#contracts/abilities';
import { capabilityNotices } from '#runtime';
import { type Ability, lackingAbilities } from '../dsh-rows.ts';

const LACKS: Record<Ability, string> = {
  subagent: '当前引擎没有子智能体',
  web: '当前引擎不能联网搜索，也不能打开网页',
  terminal: '当前引擎不能运行命令',
};

/** What is switched on and yet does nothing, since the installed agent runtime can't do it. */
export function abilityNotices(config: BuiltinConfig, rows: EngineRows): BuiltinNotice[] {
  const lacking = lackingAbilities()
    .filter((ability) => config[ability].enabled)
    .map((field) => ({ field, level: 'warn' as const, message: `${LACKS[field]}，这项设置不起作用；对话不受影响。` }));
  return [...capabilityNotices(config, rows), ...lacking];
}
