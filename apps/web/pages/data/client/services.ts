import { withoutSlash } from '#common/text';
import type { DataKeyCheck } from '#contracts/accounts';
import type { ServicesHealth, ServicesPublicView } from '#contracts/services';
import type { Damaged } from '#contracts/settings';
import type { Reply } from '#kit';
import { askGateway } from '../gateway.ts';

declare global {
  interface Window {
    /** Where the market is when the gateway names none; a deployment writes it into the page. */
    CENTER_FALLBACK_BASE?: string;
  }
}

/** The gateway asks the data service about the key, and gives up after eight seconds. */
const KEY_CHECK_MS = 30_000;

/** Where the data, market and environment services are. */
export function serviceSettings(): Promise<Reply<ServicesPublicView>> {
  return askGateway('/services');
}

/** The address below which the market's pages lie, from what the gateway names; empty when nobody knows one. */
export function marketRoot(named = ''): string {
  return withoutSlash(withoutSlash(named || window.CENTER_FALLBACK_BASE || '').replace(/\/market$/, ''));
}

/** Whether the configured servers answer. The gateway asks each for up to eight seconds. */
export function servicesHealth(): Promise<Reply<ServicesHealth>> {
  return askGateway('/services/health', { timeoutMs: KEY_CHECK_MS });
}

/** The same for the settings, which also say when what was saved can't be read. */
export function serviceProfiles(): Promise<Reply<ServicesPublicView & Damaged>> {
  return askGateway('/config/services');
}

/** A profile as the user fills it in. An empty key or token leaves the stored one alone. */
export interface ProfileForm {
  environmentId: string;
  systemKeyId?: string;
  data: { base: string; apiKey?: string };
  center: { base: string };
  env: { base: string; token?: string };
}

type ProfileChange =
  | ({ profile?: string; activate: true } & ProfileForm)
  | ({ action: 'create'; name: string } & ProfileForm)
  | { action: 'switch' | 'delete'; name: string };

export async function changeProfiles(
  change: ProfileChange,
): Promise<Reply<ServicesPublicView> & { keyCheck?: DataKeyCheck }> {
  const reply = await askGateway<ServicesPublicView>('/config/services', { body: change, timeoutMs: KEY_CHECK_MS });
  return { ...reply, keyCheck: reply.body?.keyCheck };
}

interface DataServiceHealth {
  status: string;
  service: string;
  version: string;
  environmentId: string;
}

/** Asked through the gateway, with the key of the profile in use. */
export function dataServiceHealth(): Promise<Reply<DataServiceHealth>> {
  return askGateway('/data/v1/health', { timeoutMs: KEY_CHECK_MS });
}
