import type { ServicesPublicView } from '#contracts/services';
import type { Reply } from '#kit';
import { askGateway } from './gateway.ts';

/** Where the data, market and environment services are. */
export function serviceSettings(): Promise<Reply<ServicesPublicView>> {
  return askGateway('/services');
}
