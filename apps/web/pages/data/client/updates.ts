import type { UpdateCheckView } from '#contracts/updates';
import type { Reply } from '#kit';
import { askGateway, path } from '../gateway.ts';

const LIMIT_MS = 6000;

/** Whether there is a newer client than `current`. Nothing is downloaded. */
export function updateCheck(current: string): Promise<Reply<UpdateCheckView>> {
  return askGateway(path`/update/check?current=${current}&platform=win-x64`, { timeoutMs: LIMIT_MS });
}
