/*
 * Loads, changes and saves the settings of the built-in abilities, which abilityCards draws into
 * the grid. `card` holds the one working copy: switches and choices write into its config
 * directly, typed numbers go through commit, and save sends the whole config. A usable reply
 * replaces that copy through adopt and clears the unsaved mark. startAbilities must run first,
 * since redraw does nothing before it.
 */
import type { AbilitySettings } from '#contracts/settings';
import { failureText, mount, type Reply } from '#kit';
import { $, say, showDamage } from '../../client/index.ts';
import { abilitySettings, resetAbilities, saveAbilities } from '../../data/client/abilities.ts';
import { abilityCards } from './cards.ts';
import { clampInt, NUMBERS, type NumberField } from './numbers.ts';
import { adopt, card } from './state.ts';

const NO_GATEWAY = '本机网关不可达，稍后再试';

let redraw = () => {};
let onSaved = () => {};

/** What the agent may do by itself. Nothing takes effect at once, so nothing here says so. */
export function startAbilities({ saved }: { saved(): unknown }): void {
  onSaved = saved;
  redraw = mount($('builtinGrid'), () => abilityCards({ edited, commit, load }));
  $('builtinSave').addEventListener('click', save);
  $('builtinReset').addEventListener('click', reset);
  void load();
}

/**
 * A failed read leaves no config, so clearing `unavailable` here makes the grid show that it is
 * loading again.
 */
async function load(): Promise<void> {
  card.unavailable = '';
  say('builtinMsg', '');
  redraw();
  await reload();
}

async function reload(): Promise<void> {
  const reply = await abilitySettings();
  if (reply.ok && reply.data) return take(reply.data);
  // With no config, commit and save return at once, so nothing unconfirmed can be edited or sent.
  card.config = undefined;
  card.unavailable =
    reply.status === 0
      ? '读不到本机网关。Web 版没有本机引擎与终端，内置能力只能在桌面客户端里改。'
      : reply.message || `读取内置能力设置失败（HTTP ${reply.status}）`;
  redraw();
}

function take(data: Partial<AbilitySettings>): void {
  adopt(data);
  showDamage('builtinDamage', data.damage);
  $('builtinEngine').textContent = `随客户端引擎 ${card.dshVersion}`.trim();
  edited(false);
}

function edited(dirty = true): void {
  $('builtinSave').classList.toggle('is-dirty', dirty);
  redraw();
}

/** Takes a number that was typed, and says what became of one that can't hold. */
function commit(field: NumberField): void {
  if (!card.config) return;
  const { min, max } = card.limits[field.limit];
  // No result means that no number was typed. With limits of 1 and 20, a typed 25 comes back as 20
  // with `moved` set, and the message says so.
  const number = clampInt($<HTMLInputElement>(field.id), { min, max });
  if (number) {
    if (number.moved) say('builtinMsg', `${field.label}需在 ${min}–${max} 之间，已改成 ${number.value}`, 'bad');
    field.write(card.config, number.value);
    edited();
  } else {
    say('builtinMsg', `${field.label}要填数字`, 'bad');
    redraw(); // the old value stays
  }
}

async function save(): Promise<void> {
  if (card.saving || !card.config) return;
  // Reads the fields once more, so that a number commit hasn't seen is sent too. A field without a
  // number is passed over and its earlier value is sent.
  for (const field of Object.values(NUMBERS)) {
    const number = clampInt($<HTMLInputElement>(field.id), card.limits[field.limit]);
    if (number) field.write(card.config, number.value);
  }
  // The constant keeps TypeScript's knowledge that the config is defined, which a closure over
  // `card.config` would lose.
  const { config } = card;
  const reply = await whileSaving('builtinSave', '正在保存…', () => saveAbilities(config));
  if (reply.ok && reply.data) {
    take(reply.data);
    onSaved();
    const notices = card.notices.map(({ message }) => message).join(' ');
    const effect = notices ? `。注意：${notices}` : '（正在进行的这一轮不受影响）';
    return say('builtinMsg', `已保存，下一轮对话生效${effect}`, 'ok');
  }
  // A refusal may still bring a config, and that is shown in place of the one just sent. Otherwise
  // the settings are read again.
  if (reply.data?.config) {
    adopt(reply.data);
    edited(false);
  } else {
    await reload(); // no switch may look on that is off
  }
  say('builtinMsg', faultsOf(reply) || failureText(reply, '保存失败', NO_GATEWAY), 'bad');
}

/**
 * Unlike save, a failed reset leaves the config and any unsaved changes as they are.
 */
async function reset(): Promise<void> {
  if (card.saving) return;
  const reply = await whileSaving('builtinReset', '正在恢复默认…', resetAbilities);
  if (!reply.ok || !reply.data) return say('builtinMsg', failureText(reply, '恢复默认失败', NO_GATEWAY), 'bad');
  take(reply.data);
  onSaved();
  say('builtinMsg', '已恢复默认（三项全开），下一轮对话生效', 'ok');
}

async function whileSaving<T>(button: string, text: string, work: () => Promise<T>): Promise<T> {
  // One flag serves both buttons, so save and reset can't overlap. `finally` clears it even if the
  // work throws, or neither could run again.
  card.saving = true;
  $(button).ariaBusy = 'true';
  say('builtinMsg', text);
  try {
    return await work();
  } finally {
    card.saving = false;
    $(button).ariaBusy = null;
  }
}

/** Everything that is wrong with what was sent. */
function faultsOf({ body }: Reply<unknown>): string {
  // Only an array is read as a list of errors. Otherwise the result is empty and save falls back
  // to failureText.
  const errors: { message: string }[] = Array.isArray(body?.errors) ? body.errors : [];
  return errors.map(({ message }) => message).join('；');
}
