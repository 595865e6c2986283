import type { KeyObject } from 'node:crypto';
import { type Access, createAccess } from './access/access.ts';
import type { Settings } from './settings.ts';
import { createSiteNotice, type SiteNotice } from './site-notice.ts';

/** What the routes of this service work with. */
export interface Parts {
  settings: Settings;
  /** Installers are verified by it; null where none is configured. */
  trustKey: KeyObject | null;
  access: Access;
  tellSite: SiteNotice;
}

export function createParts(settings: Settings, trustKey: KeyObject | null): Parts {
  return { settings, trustKey, access: createAccess(settings), tellSite: createSiteNotice(settings) };
}
