import { createIdentities, type Identities } from './identities.ts';
import type { Settings } from './settings.ts';

/** What the routes of the market work with. */
export interface Parts {
  settings: Settings;
  /** Who asks. */
  identities: Identities;
}

export function createParts(settings: Settings): Parts {
  return {
    settings,
    identities: createIdentities(settings),
  };
}
