/*
 * Shows requests, tokens and estimated cost of the last days, with a daily average.
 */
import type { UsageSummary } from '#contracts/diagnostics';
import { facts, mount, shortNumber } from '#kit';
import { $ } from '../client/index.ts';
import { usageSummary } from '../data/client/diagnostics.ts';

const DAYS = 7;

const state = { totals: undefined as UsageSummary['totals'] | undefined, text: '加载中…' };
let redraw = () => {};

export function startUsage(): void {
  redraw = mount($('usageKv'), draw);
  void loadUsage();
}

export async function loadUsage(): Promise<void> {
  const reply = await usageSummary(DAYS);
  // A failed read also drops earlier totals, so that old numbers do not pass for current ones.
  state.totals = reply.data?.totals;
  // Set after each reply, but `draw` shows it only without totals; until the first reply it says
  // that the page is loading.
  state.text = '暂时读不到（本地运行时未启动）';
  redraw();
}

function draw() {
  if (!state.totals) return facts([['用量', state.text]]);
  const { requests, tokens, cost } = state.totals;
  // The average spreads the tokens over all seven days, idle ones included: 70,000 tokens give
  // 10,000 a day.
  return facts([
    [`请求数（${DAYS} 天）`, shortNumber(requests)],
    [`Token（${DAYS} 天）`, shortNumber(tokens)],
    ['估算费用', `¥${cost.toFixed(2)}`],
    ['日均 Token', shortNumber(Math.round(tokens / DAYS))],
  ]);
}
