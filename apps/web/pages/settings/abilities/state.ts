import type { BuiltinConfig, BuiltinNotice, EngineRows } from '#contracts/abilities';
import type { AbilitySettings } from '#contracts/settings';
import type { Limits } from './numbers.ts';

/** What the card shows. `config` is what the user edits; without it, `unavailable` says why nothing can be edited. */
export const card = {
  config: undefined as BuiltinConfig | undefined,
  defaults: undefined as BuiltinConfig | undefined,
  limits: {
    maxDepth: { min: 1, max: 5 },
    maxActive: { min: 1, max: 32 },
    timeoutSec: { min: 15, max: 600 },
    goalRounds: { min: 1, max: 20 },
  } as Limits,
  timezones: ['Asia/Shanghai', 'Asia/Hong_Kong', 'Asia/Taipei', 'Asia/Tokyo', 'UTC'],
  /** Which of the optional abilities the installed agent runtime has. */
  engine: { goal: true, schedule: false } as EngineRows,
  notices: [] as BuiltinNotice[],
  dshVersion: '',
  /** A save or a reset is under way. */
  saving: false,
  unavailable: '',
};

const ROUNDS = 8;
const ZONE = 'Asia/Shanghai';

/** Takes what the gateway answers. Older ones know nothing of goals and scheduled tasks. */
export function adopt(data: Partial<AbilitySettings>): void {
  card.defaults = data.defaults ?? card.defaults;
  card.limits = data.limits ?? card.limits;
  if (data.timezones) card.timezones = data.timezones.length ? data.timezones : [ZONE];
  Object.assign(card.engine, data.engine);
  card.notices = data.notices ?? [];
  card.dshVersion = data.dshVersion ?? card.dshVersion;
  if (!data.config) return;
  const { goal, schedule } = card.defaults ?? {};
  card.config = {
    ...structuredClone(data.config),
    goal: data.config.goal ?? { enabled: true, maxRounds: goal?.maxRounds ?? ROUNDS },
    schedule: data.config.schedule ?? { enabled: true, timezone: schedule?.timezone ?? ZONE },
  };
}
