import { type BackOfficeIdentities, createBackOfficeIdentities } from './back-office/identities.ts';
import { createIdentities, type Identities } from './identities.ts';
import type { Settings } from './settings.ts';
import { type SignInCodes, signInCodes } from './sign-in/codes.ts';

/** What the routes of the market work with. */
export interface Parts {
  settings: Settings;
  /** Who asks. */
  identities: Identities;
  codes: SignInCodes;
  /** Who may work in the back offices of the services behind the market. */
  backOffice: BackOfficeIdentities;
}

export function createParts(settings: Settings): Parts {
  const identities = createIdentities(settings);
  return {
    settings,
    identities,
    codes: signInCodes(),
    backOffice: createBackOfficeIdentities(settings, identities),
  };
}
