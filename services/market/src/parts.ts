import { type BackOfficeIdentities, createBackOfficeIdentities } from './back-office/identities.ts';
import { createIdentities, type Identities } from './identities.ts';
import type { Settings } from './settings.ts';

/** What the routes of the market work with. */
export interface Parts {
  settings: Settings;
  /** Who asks. */
  identities: Identities;
  /** Who may work in the back offices of the services behind the market. */
  backOffice: BackOfficeIdentities;
}

export function createParts(settings: Settings): Parts {
  const identities = createIdentities(settings);
  return {
    settings,
    identities,
    backOffice: createBackOfficeIdentities(settings, identities),
  };
}
