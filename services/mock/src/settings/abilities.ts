/*
 * Reads, saves and resets the built-in abilities and describes them for the settings page. Saving
 * and resetting share one path: ask the runtime what it supports, write the settings, then write
 * the patch derived from them. Each of the two writes has its own refusal, since after the first
 * one the settings are already kept. All successful calls end in the same description, built from
 * the settings and the runtime's answer.
 */
import fs from 'node:fs';
import { describeError, installRoot, Refusal, readJson } from '#common';
import type { BuiltinConfig } from '#contracts/abilities';
import type { AbilitySettings, Damaged, EngineProbe } from '#contracts/settings';
import {
  buildBuiltinPatch,
  configPath,
  DEFAULTS,
  LIMITS,
  PROVIDER_IDS,
  patchPath,
  readBuiltinConfig,
  resolveDsh,
  TIMEZONES,
  validateBuiltinConfig,
  writeBuiltinConfig,
  writeBuiltinPatch,
} from '#runtime';
import { engineStamp, ensureEngineRows } from '../dsh-rows.ts';
import { abilityNotices } from './ability-notices.ts';
import { damageOf } from './damage.ts';

export async function abilitySettings(): Promise<AbilitySettings> {
  return describeSettings(readBuiltinConfig(installRoot()), await ensureEngineRows());
}

/**
 * Replaces the settings whole: what the input leaves out goes back to its default. A refusal carries the settings as
 * they are, or could be, for the page to show.
 */
export async function saveAbilities(input: unknown): Promise<AbilitySettings> {
  // `config` is filled in even when the check fails: it holds the input with bad values corrected,
  // which the refusal passes on.
  const { ok, config, errors } = validateBuiltinConfig(input);
  // The first error gives the message, so this counts on at least one error whenever `ok` is
  // false.
  if (!ok) throw new Refusal('bad_config', errors[0]!.message, { errors, data: { config } });
  const settings = await store(config, '内置能力设置保存失败');
  console.log(`[davudov-mock] 内置能力已更新（下一轮对话生效）：${summaryOf(settings)}`);
  return settings;
}

export async function resetAbilities(): Promise<AbilitySettings> {
  const settings = await store(DEFAULTS, '恢复默认失败');
  console.log('[davudov-mock] 内置能力已恢复默认（下一轮对话生效）');
  return settings;
}

async function store(config: BuiltinConfig, failure: string): Promise<AbilitySettings> {
  // The runtime is asked for the new settings, not the stored ones, and before anything is
  // written.
  const rows = await ensureEngineRows({ config });
  try {
    // The settings go first because the patch can be derived from them again, but not the other
    // way round.
    writeBuiltinConfig(installRoot(), config);
  } catch (error) {
    throw new Refusal('write_failed', `${failure}：${describeError(error)}`);
  }
  try {
    writeBuiltinPatch(installRoot(), config, rows);
  } catch (error) {
    const message = `设置已保存，但补丁文件写入失败（下一轮对话会重试）：${describeError(error)}`;
    // The data holds the new settings, since they are stored by now even though the request fails.
    throw new Refusal('patch_write_failed', message, { data: { config } });
  }
  // The same rows that shaped the patch are used to describe it; other rows could make a file just
  // written look out of step.
  return describeSettings(config, rows);
}

function summaryOf({ config, engine }: AbilitySettings): string {
  const { subagent, web, terminal, goal, schedule } = config;
  return [
    `子智能体=${subagent.enabled}`,
    `网页=${web.enabled}`,
    `终端=${terminal.enabled}`,
    `目标=${goal.enabled}(${goal.maxRounds} 轮)`,
    `定时任务=${schedule.enabled}(${schedule.timezone})`,
    `引擎行 goal=${engine.goal}`,
    `schedule=${engine.schedule}`,
  ].join(' ');
}

function describeSettings(config: BuiltinConfig, rows: EngineProbe): AbilitySettings {
  // Picks the fields by name, so that anything else the probe carries stays out of the reply.
  const { goal, schedule, checked, version, at, reason } = rows;
  return {
    config,
    defaults: DEFAULTS,
    limits: LIMITS,
    providers: PROVIDER_IDS,
    timezones: [...TIMEZONES],
    effective: effectivePatch(buildBuiltinPatch(config, rows)),
    dshVersion: engineStamp(resolveDsh().bin).version,
    configPath: configPath(installRoot()),
    engine: { goal, schedule, checked, version, at, reason },
    notices: abilityNotices(config, rows),
    ...storedDamage(),
  };
}

/** Single values that can't hold are told as well: what is shown in their place looks like the user's own choice. */
function storedDamage(): Damaged {
  // damageOf speaks for the file as a whole and takes precedence. Single bad values are reported
  // only if it finds nothing: a stored depth of 9, for example, is shown as 5 and needs
  // explaining.
  const file = configPath(installRoot());
  const whole = damageOf(file, '现在按默认值处理');
  const { errors } = validateBuiltinConfig(readJson(file, {}));
  if (whole.damage || !errors.length) return whole;
  return {
    damage: `保存过的设置里有无效的值，已换成默认值或允许的范围：${errors.map(({ message }) => message).join('；')}`,
  };
}

/**
 * Compares the patch on disk with the one that the settings call for. If the file can't be read,
 * the expected text is shown instead and `inSync` stays true, because there is nothing that
 * contradicts it.
 */
function effectivePatch(expected: string): AbilitySettings['effective'] {
  const path = patchPath(installRoot());
  let written = '';
  try {
    written = fs.readFileSync(path, 'utf8');
  } catch {
    // the next turn writes it
  }
  return { patch: written || expected, expected, path, inSync: !written || written === expected };
}
