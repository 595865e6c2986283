import { asRecord, numberOf } from '#common/text';
import type { ReplayMessage, TokenUsage } from '#contracts/sessions';

export const DEFAULT_CONTEXT_BUDGET = 60_000;
export const WARN_PCT = 70;
export const DANGER_PCT = 90;
const LEAST_BUDGET = 1000;

export type UsageLevel = 'ok' | 'warn' | 'danger';

/** A message as far as its length is asked for. Some sources count each message's tokens. */
type CountedMessage = Partial<Pick<ReplayMessage, 'role' | 'text'>> &
  Partial<Record<'tokensIn' | 'inputTokens' | 'tokensOut' | 'outputTokens' | 'tokens', number | null>>;

/** What the line under the composer shows; null while there is nothing to count. */
export interface UsageState {
  usage: TokenUsage;
  budget: number;
  pct: number;
  level: UsageLevel;
  /** The totals were worked out from the texts: the gateway has counted nothing. */
  estimated: boolean;
  /** How many more turns fit in, by the newest one's size; undefined when nobody can tell. */
  turns: number | undefined;
}

/** `999`, `1k`, `12.3k`, `1.2M`. */
export function fmtTok(count: number): string {
  if (!Number.isFinite(count) || count <= 0) return '0';
  if (Math.round(count) < 1000) return `${Math.round(count)}`;
  const [unit, size] = UNITS.find(([, each]) => count / each < 999.95) ?? UNITS.at(-1)!;
  return (count / size).toFixed(1).replace(/\.0$/, '') + unit;
}

const UNITS: [string, number][] = [
  ['k', 1e3],
  ['M', 1e6],
  ['G', 1e9],
];

export function pctOf(total: number, budget: number): number {
  const share = budget > 0 && total > 0 ? (total / budget) * 100 : 0;
  return Number.isFinite(share) ? Math.min(Math.round(share), 100) : 0;
}

export function levelOf(pct: number): UsageLevel {
  return pct >= DANGER_PCT ? 'danger' : pct >= WARN_PCT ? 'warn' : 'ok';
}

/** The budget that somebody wrote into the model's settings, if it can be one. */
export function budgetOf(value: unknown): number {
  const budget = Math.round(numberOf(value));
  return Number.isFinite(budget) && budget >= LEAST_BUDGET ? budget : DEFAULT_CONTEXT_BUDGET;
}

export function usageOf(value: unknown): TokenUsage {
  const counted = asRecord(value);
  const count = (name: string) => {
    const number = counted[name];
    return typeof number === 'number' && Number.isFinite(number) && number > 0 ? Math.round(number) : 0;
  };
  const [input, output] = [count('input'), count('output')];
  return { input, output, total: count('total') || input + output };
}

/** Kana, Chinese characters and Hangul syllables. */
const ONE_EACH = [
  [0x3040, 0x30ff],
  [0x3400, 0x4dbf],
  [0x4e00, 0x9fff],
  [0xf900, 0xfaff],
  [0xac00, 0xd7af],
] as const;

/** One of those is about one token; of other characters, four are. A long session is counted often, so without copies. */
export function estimateTokens(text: string): number {
  let own = 0;
  let others = 0;
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at);
    if (unit >= 0x3040 && ONE_EACH.some(([first, last]) => unit >= first && unit <= last)) own++;
    else if (unit < 0xdc00 || unit > 0xdfff) others++; // the second half of a pair is no character of its own
  }
  return own + Math.ceil(others / 4);
}

export function estimateUsage(messages: CountedMessage[]): TokenUsage & { hasReply: boolean } {
  const sum = { input: 0, output: 0, total: 0, hasReply: false };
  for (const { role, text } of messages) {
    if (!text) continue;
    const tokens = estimateTokens(text);
    sum[role === 'user' ? 'input' : 'output'] += tokens;
    sum.total += tokens;
    sum.hasReply ||= role !== 'user' && text.trim() !== '';
  }
  return sum;
}

/** What one turn takes: the newest that was counted, else the average. */
export function lastTurnOf({ total }: TokenUsage, messages: CountedMessage[]): number {
  for (const message of messages.toReversed()) {
    const { tokensIn, inputTokens, tokensOut, outputTokens, tokens } = message;
    const own = (tokensIn || inputTokens || 0) + (tokensOut || outputTokens || 0) || tokens || 0;
    if (own > 0) return Math.round(own);
  }
  const asked = messages.filter(({ role }) => role === 'user').length;
  return total > 0 ? Math.max(1, Math.round(total / (asked || 1))) : 0;
}

export function turnsLeft(total: number, budget: number, lastTurn: number): number | undefined {
  return budget > 0 && lastTurn > 0 ? Math.floor(Math.max(0, budget - total) / lastTurn) : undefined;
}

/** Null for a session in which nothing was answered yet: there the line would only say nothing. */
export function buildState(
  session: { usage?: unknown; messages?: CountedMessage[] },
  settings?: { contextBudget?: unknown },
): UsageState | null {
  const { messages = [] } = session;
  const counted = usageOf(session.usage);
  const estimate = counted.total === 0 ? estimateUsage(messages) : undefined;
  if (estimate?.hasReply === false) return null;
  const usage = estimate ?? counted;
  const budget = budgetOf(settings?.contextBudget);
  const pct = pctOf(usage.total, budget);
  const turns = turnsLeft(usage.total, budget, lastTurnOf(usage, messages));
  return { usage, budget, pct, level: levelOf(pct), estimated: estimate !== undefined, turns };
}
