import { type BackOfficeIdentities, createBackOfficeIdentities } from './back-office/identities.ts';
import { createDelivery, type Delivery } from './delivery.ts';
import { createIdentities, type Identities } from './identities.ts';
import type { Settings } from './settings.ts';
import { type SignInCodes, signInCodes } from './sign-in/codes.ts';
import { loadSigning, type Signing } from './signing/signing.ts';

/** What the routes of the market work with. */
export interface Parts {
  settings: Settings;
  /** Who asks. */
  identities: Identities;
  codes: SignInCodes;
  signing: Signing;
  delivery: Delivery;
  /** Who may work in the back offices of the services behind the market. */
  backOffice: BackOfficeIdentities;
}

/** Throws when a key file that the settings name can't be used. */
export function createParts(settings: Settings): Parts {
  const identities = createIdentities(settings);
  return {
    settings,
    identities,
    codes: signInCodes(),
    signing: loadSigning(settings),
    delivery: createDelivery(settings),
    backOffice: createBackOfficeIdentities(settings, identities),
  };
}
