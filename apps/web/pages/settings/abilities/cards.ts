/*
 * Draws a tile for each built-in ability from the settings in `card`. A function for each ability
 * turns its part of the config into a common description, which tile renders. The `group` in it is
 * the very object inside the config, so a switch or a choice changes the config in place and then
 * calls `edited` to mark it and redraw. Numbers are only reported to `commit`, which checks them
 * before it writes.
 */
import { html, type TemplateResult } from 'lit';
import { live } from 'lit/directives/live.js';
import type { BuiltinConfig } from '#contracts/abilities';
import { pageState } from '#kit';
import { switchHead } from '../switch-head.ts';
import { NUMBERS, type NumberField } from './numbers.ts';
import { card } from './state.ts';

/**
 * The keys are what is written to the config, and their order is that of the options.
 */
const PROVIDER_TEXT = { messages: 'DeepSeek Messages（默认）', searchApi: 'DeepSeek Search API' };
const ZONE_TEXT: Record<string, string> = { 'Asia/Shanghai': 'Asia/Shanghai（北京时间）' };

/**
 * What the tiles need from the code that loads and saves; it is passed in, so this module needn't
 * import its own caller.
 */
interface Hands {
  /** Something was changed in `card.config`. */
  edited(): void;
  /** A number was typed. */
  commit(field: NumberField): void;
  /**
   * Reads the settings again after a failure.
   */
  load(): void;
}

interface Ability {
  /** Of its switch. */
  id: string;
  title: string;
  summary: string;
  /**
   * Part of the config itself, not a copy: tile writes `enabled` into it.
   */
  group: { enabled: boolean };
  fields: TemplateResult[];
  note: string;
  /** The note is a warning. */
  warns?: boolean;
}

/** The five abilities, or why they can't be shown. */
export function abilityCards(hands: Hands): unknown {
  const { config, unavailable } = card;
  // Tested before the config, because a failed read leaves no config either, and the page would
  // then seem to load for ever.
  if (unavailable) {
    return html`<div class="page-state" data-state="failed" role="alert">
      <p>内置能力暂时读不到</p>
      <p class="hint">${unavailable}</p>
      <button type="button" id="builtinRetry" @click=${hands.load}>重试</button>
    </div>`;
  }
  if (!config) return pageState({ state: 'loading' });
  // Descriptions are built anew at each draw, so that every group belongs to the config now in the
  // card and not to one that a reply has replaced.
  const abilities = [subagent, web, terminal, goal, schedule].map((ability) => ability(config, hands));
  return html`<div class="tiles">${abilities.map((ability) => tile(ability, hands))}</div>`;
}

function subagent(config: BuiltinConfig, hands: Hands): Ability {
  return {
    id: 'biSubagent',
    title: '子智能体',
    summary: '把一个大任务拆给子智能体并行去做（查资料、跑脚本、写代码各管一段），主会话只收结论。',
    group: config.subagent,
    fields: [number(hands, config, '最大层级', NUMBERS.depth), number(hands, config, '并行上限', NUMBERS.active)],
    note: '最大层级 = 子智能体还能不能再往下分（1 表示只分一层）；并行上限 = 同时最多跑几个，超出的会排队等前面的跑完，不会丢任务。关掉后模型看不到子智能体工具。每轮气泡里的「团队」卡只显示这一轮派出的子智能体。',
  };
}

function web({ web: group }: BuiltinConfig, hands: Hands): Ability {
  // This only writes the value; `choice` calls `edited` afterwards, so the redraw already sees it.
  const choose = (provider: string) => {
    group.provider = provider;
  };
  return {
    id: 'biWeb',
    title: '网页搜索与获取',
    summary: '允许模型上网搜资料、打开网页读正文（现场问答、查规范、看公告都用得上）。',
    group,
    fields: [
      choice(hands, { label: '检索方式', id: 'biProvider', texts: PROVIDER_TEXT, chosen: group.provider, choose }),
    ],
    note: '两种检索都走同一个 DeepSeek Key：默认跟对话用同一套接口；Search API 是独立检索接口。需要外网；内网/离线现场不可用。关掉只影响上网，不影响本机文件与设备工具。',
  };
}

function terminal(config: BuiltinConfig, hands: Hands): Ability {
  return {
    id: 'biTerminal',
    title: '终端',
    summary: '让模型在本机执行命令（装依赖、跑构建、看进程、批量改名）。',
    group: config.terminal,
    fields: [number(hands, config, '单条命令超时（秒）', NUMBERS.timeout)],
    note: '终端属高权限：命令直接在本机执行，能读写工作区文件。默认开启，请只在信任的任务里使用；关掉后模型不再拥有命令行工具（Windows 上是 PowerShell）。',
    warns: true,
  };
}

function goal(config: BuiltinConfig, hands: Hands): Ability {
  // An engine without goals turns the note into a warning, but the switch and the number can still
  // be changed.
  const isKnown = card.engine.goal;
  return {
    id: 'biGoal',
    title: '目标（长任务自动续轮）',
    summary:
      '给一个需要多轮才能完成的目标（目标 + 验收条件），每轮结束后没完成就自动接着跑下一轮，直到完成或用完轮数。',
    group: config.goal,
    fields: [number(hands, config, '最大轮数', NUMBERS.rounds)],
    note: isKnown
      ? '轮数上限默认 8（1–20）。续轮复用对话的待发送队列：点「暂停」暂停队列，不会偷偷在后台跑；关掉后模型看不到目标工具，已在跑的目标不会再续轮。'
      : '当前引擎版本不支持（headless 配置里没有目标行），该项已跳过，不影响对话。',
    warns: !isKnown,
  };
}

function schedule({ schedule: group }: BuiltinConfig, hands: Hands): Ability {
  // A zone without an entry in ZONE_TEXT is shown by its own code: Asia/Shanghai gets the longer
  // text, while Europe/Paris would stay as it is.
  const texts = Object.fromEntries(card.timezones.map((zone) => [zone, ZONE_TEXT[zone] ?? zone]));
  const choose = (timezone: string) => {
    group.timezone = timezone;
  };
  return {
    id: 'biSchedule',
    title: '定时任务',
    summary:
      '到点自动发起一轮对话（例如「每天 9:00 汇总一次设备状态」「工作日 18:00 检查部署」），入口在「设置 → 定时任务」。',
    group,
    fields: [choice(hands, { label: '时区', id: 'biTimezone', texts, chosen: group.timezone, choose })],
    note: '调度器只在本机网关、且客户端开着的时候执行：关掉客户端期间到点的任务，下次打开会补跑最近一次并在会话里说明（不会静默丢）。',
  };
}

function tile({ id, title, group, summary, fields, note, warns }: Ability, { edited }: Hands): TemplateResult {
  // The group has to change first, because `edited` redraws from it.
  const turn = (on: boolean) => {
    group.enabled = on;
    edited();
  };
  // The fieldset locks the inputs of an ability that is off, yet their values stay in the config
  // and are saved with it.
  return html`<section class="tile">
    ${switchHead({ id, title, on: group.enabled, tip: group.enabled ? '点击关闭' : '点击开启', turn })}
    <p>${summary}</p>
    <fieldset ?disabled=${!group.enabled}>${fields}</fieldset>
    <p class=${warns ? 'notice warn' : 'hint'}>${note}</p>
  </section>`;
}

function number({ commit }: Hands, config: BuiltinConfig, label: string, field: NumberField): TemplateResult {
  // The bounds come from the same limits that commit checks against, so the input and the message
  // agree.
  const { min, max } = card.limits[field.limit];
  // `live` compares with what the input holds now, not with what was drawn last. If 8 was drawn
  // and the user empties the field, drawing 8 again would otherwise change nothing, and the field
  // would stay empty although the config still has 8.
  return html`<label>
    ${label}
    <input
      type="number"
      step="1"
      id=${field.id}
      min=${min}
      max=${max}
      .value=${live(String(field.read(config)))}
      @change=${() => commit(field)}
    >
  </label>`;
}

interface Choice {
  label: string;
  id: string;
  /** What each value is called. */
  texts: Record<string, string>;
  chosen: string;
  choose(value: string): void;
}

function choice({ edited }: Hands, { label, id, texts, chosen, choose }: Choice): TemplateResult {
  // The new value is written before `edited` runs, so the redraw marks the right option as
  // selected.
  const pick = (event: Event) => {
    choose((event.currentTarget as HTMLSelectElement).value);
    edited();
  };
  return html`<label>
    ${label}
    <select id=${id} @change=${pick}>
      ${Object.entries(texts).map(([value, text]) => html`<option value=${value} .selected=${value === chosen}>${text}</option>`)}
    </select>
  </label>`;
}
