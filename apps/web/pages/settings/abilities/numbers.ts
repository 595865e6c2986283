import type { BuiltinConfig } from '#contracts/abilities';
import type { AbilitySettings } from '#contracts/settings';

export type Limits = AbilitySettings['limits'];

/** One of the card's number fields. */
export interface NumberField {
  id: string;
  /** What messages call it. */
  label: string;
  limit: keyof Limits;
  read(config: BuiltinConfig): number;
  write(config: BuiltinConfig, value: number): void;
}

export const NUMBERS = {
  depth: {
    id: 'biDepth',
    label: '最大层级',
    limit: 'maxDepth',
    read: ({ subagent }) => subagent.maxDepth,
    write: ({ subagent }, value) => {
      subagent.maxDepth = value;
    },
  },
  active: {
    id: 'biActive',
    label: '并行上限',
    limit: 'maxActive',
    read: ({ subagent }) => subagent.maxActive,
    write: ({ subagent }, value) => {
      subagent.maxActive = value;
    },
  },
  timeout: {
    id: 'biTimeout',
    label: '单条命令超时',
    limit: 'timeoutSec',
    read: ({ terminal }) => terminal.timeoutSec,
    write: ({ terminal }, value) => {
      terminal.timeoutSec = value;
    },
  },
  rounds: {
    id: 'biGoalRounds',
    label: '最大轮数',
    limit: 'goalRounds',
    read: ({ goal }) => goal.maxRounds,
    write: ({ goal }, value) => {
      goal.maxRounds = value;
    },
  },
} satisfies Record<string, NumberField>;

/**
 * The number that a field holds, in whole and within its range; null when it holds something else. Such a field reads
 * as an empty one, and only its validity tells the two apart. An empty one counts as 0.
 */
export function clampInt(
  { value, validity }: { value: string; validity: Pick<ValidityState, 'badInput'> },
  { min, max }: { min: number; max: number },
): { value: number; moved: boolean } | null {
  const typed = validity.badInput ? Number.NaN : Number(value.trim());
  if (!Number.isFinite(typed)) return null;
  const whole = Math.round(typed);
  const within = Math.min(max, Math.max(min, whole));
  return { value: within, moved: within !== whole };
}
