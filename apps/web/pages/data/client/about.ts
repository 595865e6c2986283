import type { AboutInfo } from '#contracts/diagnostics';
import type { Reply } from '#kit';
import { askGateway } from '../gateway.ts';

/** This client's version and how it came to it. */
export function aboutInfo(): Promise<Reply<AboutInfo>> {
  return askGateway('/about');
}
