import type { BuiltinConfig } from '#contracts/abilities';
import * as calls from '#contracts/settings';
import { askGateway } from '../gateway.ts';

/** The gateway may have to find out first what the installed agent runtime supports. */
const slowly = { timeoutMs: 90_000 };

export const abilitySettings = () => askGateway(calls.abilitySettings, {}, null, slowly);
export const saveAbilities = (config: BuiltinConfig) => askGateway(calls.saveAbilities, {}, config, slowly);
export const resetAbilities = () => askGateway(calls.resetAbilities, {}, null, slowly);
