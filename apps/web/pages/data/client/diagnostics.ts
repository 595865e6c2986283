import type { SelfCheckReport } from '#contracts/diagnostics';
import type { Reply } from '#kit';
import { askGateway, path } from '../gateway.ts';
import { askRaw, type RawReply } from '../raw.ts';

/** It asks the data service and the model's vendor, one after the other. */
const SELF_CHECK_MS = 60_000;

/** Whether this installation works. Nothing is changed. */
export function selfCheck(): Promise<Reply<SelfCheckReport>> {
  return askGateway('/selfcheck', { timeoutMs: SELF_CHECK_MS });
}

/** What happened here in the last days, as Markdown. */
export function acceptanceText(days: number): Promise<RawReply> {
  return askRaw(path`/report/acceptance?days=${days}&format=md`);
}
