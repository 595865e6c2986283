import type { Gateway } from '../lib/ask.ts';
import type { checkList } from '../lib/checks.ts';

/** What each section of the run works with. */
export interface Context extends Gateway {
  check: ReturnType<typeof checkList>['check'];
}

export const NORTHBOUND = '/qx-hmi-service/v2';
/** Who did it, in the records of the simulated systems. */
export const operator = 'it-test';

/** A long reply shows its beginning. */
export function shown(value: unknown, most = 160): string {
  return (JSON.stringify(value) ?? '').slice(0, most);
}
