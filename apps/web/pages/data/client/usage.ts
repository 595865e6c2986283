import type { UsageSummary } from '#contracts/diagnostics';
import type { Reply } from '#kit';
import { askGateway, path } from '../gateway.ts';

/** What the agent was used for in the last days, counted from the files of its sessions. */
export function usageSummary(days: number): Promise<Reply<UsageSummary>> {
  return askGateway(path`/usage/summary?days=${days}`, { timeoutMs: 30_000 });
}
