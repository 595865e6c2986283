/*
 * Builds the usage report from two sources that know different things: the session files give
 * tokens per answer, the usage log gives one line per chat turn. Both are cut to the same time
 * window and added into shared sums for the total, the day and the model. Tokens are priced while
 * they are added; rounding waits until the end, so that small amounts are not lost on the way.
 */
import { asRecord, installPath, isRecord, numberOf, readJson } from '#common';
import type { PriceTable, UsageSummary } from '#contracts/diagnostics';
import { DEFAULT_MODEL } from '../settings/model-file.ts';
import { type ModelUsage, tokenUsage } from './token-usage.ts';
import { turnsSince } from './usage-log.ts';
import { lastDays } from './window.ts';

type Sums = UsageSummary['totals'];

/**
 * Prices are per million tokens; `default` must stay, because it serves the models without an
 * entry.
 */
const PRICES: PriceTable = {
  'deepseek-flash': { input: 0.5, output: 2 },
  'deepseek-v4-pro': { input: 2, output: 8 },
  default: { input: 1, output: 4 },
};

/** Requests, tokens and estimated cost of the last days: in all, by day and by model. */
export async function usageSummary(days?: string): Promise<UsageSummary> {
  const window = lastDays(days, 30);
  const price = readPrices();
  const totals = emptySums();
  const [dates, models] = [new Map<string, Sums>(), new Map<string, Sums>()];

  for (const answer of await tokenUsage(window.since)) {
    const cost = costOf(answer, price);
    // The three sums are live objects, so adding here changes the maps as well.
    for (const sums of [totals, sumsOf(dates, dateOf(answer.at)), sumsOf(models, answer.model)]) {
      sums.tokens += answer.total;
      sums.input += answer.input;
      sums.output += answer.output;
      sums.cost += cost;
    }
  }
  // Turns add requests only, so a model can show tokens without requests or the reverse.
  for (const { at, model } of turnsSince(window.since)) {
    for (const sums of [totals, sumsOf(dates, dateOf(at)), sumsOf(models, model || DEFAULT_MODEL)]) sums.requests++;
  }

  // A day without use gets a row of zeros, since the lookup creates what is missing.
  const byDay = lastDates(window.days).map((date) => {
    const { requests, tokens, cost } = sumsOf(dates, date);
    return { date, requests, tokens, cost: round(cost, 3) };
  });
  // The rounded cost has to follow the spread, or the raw one would overwrite it.
  const byModel = [...models].map(([model, sums]) => ({ model, ...sums, cost: round(sums.cost, 2) }));
  return { window, totals: { ...totals, cost: round(totals.cost, 2) }, byDay, byModel, price };
}

/** The site's own prices replace those built in, model by model. */
function readPrices(): PriceTable {
  const own = readJson<Record<string, unknown>>(installPath('config', 'pricing.json'), {}, isRecord);
  const prices = Object.entries(own).map(([model, entry]) => {
    const { input, output } = asRecord(entry);
    return [model, { input: numberOf(input), output: numberOf(output) }] as const;
  });
  // One number that cannot be read drops the whole entry, and the built-in price of that model
  // stays.
  const usable = prices.filter(([, { input, output }]) => Number.isFinite(input) && Number.isFinite(output));
  return { ...PRICES, ...Object.fromEntries(usable) };
}

function costOf({ model, input, output }: ModelUsage, price: PriceTable): number {
  // A plain lookup would find inherited members: a model named `constructor` would get a function
  // instead of the default price.
  const entry = Object.hasOwn(price, model) ? price[model]! : price.default!;
  // One million input and 500,000 output tokens at 1 and 4 cost 1 + 2 = 3.
  return (input * entry.input + output * entry.output) / 1_000_000;
}

function sumsOf(groups: Map<string, Sums>, key: string): Sums {
  const sums = groups.get(key) ?? emptySums();
  groups.set(key, sums);
  return sums;
}

/**
 * Has to be a new object on each call, because callers add to it in place.
 */
function emptySums(): Sums {
  return { requests: 0, tokens: 0, input: 0, output: 0, cost: 0 };
}

/** The calendar days up to today, in local time. */
function lastDates(days: number): string[] {
  const today = new Date();
  return Array.from({ length: Math.floor(days) }, (_, place) => {
    const ago = Math.floor(days) - 1 - place;
    // Counts in calendar days, not in steps of 24 hours, so a clock change neither skips nor
    // repeats a date. A day of zero or less rolls back into the month before.
    return dateOf(new Date(today.getFullYear(), today.getMonth(), today.getDate() - ago).getTime());
  });
}

function dateOf(at: number): string {
  const date = new Date(at);
  const two = (part: number) => String(part).padStart(2, '0');
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

/**
 * `toFixed` returns text, hence the way back to a number.
 */
function round(value: number, digits: number): number {
  return Number(value.toFixed(digits));
}
