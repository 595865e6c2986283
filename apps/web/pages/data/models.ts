import type { ModelList } from '#contracts/settings';
import type { Reply } from '#kit';
import { askGateway } from './gateway.ts';

/** The models to choose from, and the one that turns run with now. */
export function modelList(): Promise<Reply<ModelList>> {
  return askGateway('/models');
}
