import type { BuiltinConfig } from '#contracts/abilities';
import type { AbilitySettings } from '#contracts/settings';
import type { Reply } from '#kit';
import { askGateway } from '../gateway.ts';

/** The gateway may have to find out first what the installed agent runtime supports. */
const timeoutMs = 90_000;

/** What the agent may do by itself, and within which limits. */
export function abilitySettings(): Promise<Reply<AbilitySettings>> {
  return askGateway('/builtin-plugins', { timeoutMs });
}

/** Replaces all of them. A refusal brings `config` along: the settings as they are, or could be. */
export function saveAbilities(config: BuiltinConfig): Promise<Reply<AbilitySettings>> {
  return askGateway('/builtin-plugins', { method: 'PUT', body: config, timeoutMs });
}

export function resetAbilities(): Promise<Reply<AbilitySettings>> {
  return askGateway('/builtin-plugins/reset', { method: 'POST', timeoutMs });
}
