import { withoutSlash } from '#common/text';
import * as dataService from '#contracts/data-service';
import * as calls from '#contracts/services';
import type { Reply } from '#kit';
import { askGateway } from '../gateway.ts';

export type { ProfileForm } from '#contracts/services';

declare global {
  interface Window {
    /** Where the market is when the gateway names none; a deployment writes it into the page. */
    CENTER_FALLBACK_BASE?: string;
  }
}

/** The gateway asks the data service about the key, and each server whether it is there, for up to eight seconds. */
const slowly = { timeoutMs: 30_000 };

export const serviceSettings = () => askGateway(calls.serviceSettings);
export const servicesHealth = () => askGateway(calls.servicesHealth, {}, null, slowly);
export const serviceProfiles = () => askGateway(calls.serviceProfiles);

/** What the data service says of a key that was saved stands beside the data. */
export async function changeProfiles(
  change: calls.ProfilesChange,
): Promise<Reply<calls.ServicesPublicView> & Pick<calls.ProfilesChanged, 'keyCheck'>> {
  const reply = await askGateway(calls.changeProfiles, {}, change, slowly);
  const beside: Partial<calls.ProfilesChanged> | null = reply.body;
  return { ...reply, keyCheck: beside?.keyCheck };
}

/** The address below which the market's pages lie, from what the gateway names; empty when nobody knows one. */
export function marketRoot(named = ''): string {
  return withoutSlash(withoutSlash(named || window.CENTER_FALLBACK_BASE || '').replace(/\/market$/, ''));
}

/** Asked through the gateway, with the key of the profile in use. */
export const dataServiceHealth = () => askGateway(dataService.dataServiceHealth, {}, null, slowly);
