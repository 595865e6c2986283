import * as calls from '#contracts/diagnostics';
import { askGateway, path } from '../gateway.ts';
import { askRaw, type RawReply } from '../raw.ts';

/** It asks the data service and the model's vendor, one after the other. */
const SELF_CHECK_MS = 60_000;
/** Counted from many files. */
const USAGE_MS = 30_000;

export const aboutInfo = () => askGateway(calls.aboutInfo);
export const selfCheck = () => askGateway(calls.selfCheck, {}, null, { timeoutMs: SELF_CHECK_MS });
export const usageSummary = (days: number) => askGateway(calls.usageSummary, {}, { days }, { timeoutMs: USAGE_MS });

/** What happened here in the last days, as Markdown. */
export function acceptanceText(days: number): Promise<RawReply> {
  return askRaw(path`/report/acceptance?days=${days}&format=md`);
}
