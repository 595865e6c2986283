import type { DataKeyCheck } from './accounts.ts';
import { call } from './call.ts';
import type { Damaged } from './settings.ts';

/** One named environment profile of the client. Keys and tokens never leave the processes that call the services. */
export interface ServiceProfile {
  environmentId: string;
  /** Id (never the key) of the project's system data key, which new apps inherit. */
  systemKeyId: string;
  data: {
    base: string;
    apiKey: string;
    /**
     * False when somebody entered the key. Else it is the market's, which has another one when this one has ended;
     * clients that didn't note that had replaced every key at the sign-in.
     */
    keyFromMarket?: boolean;
    adminToken: string;
  };
  center: { base: string };
  env: { base: string; token: string };
}

export interface ServicesDoc {
  version: 2;
  active: string;
  profiles: Record<string, ServiceProfile>;
}

/** What is in force: environment variables over the active profile over empty defaults. */
export interface ServicesConfig extends ServiceProfile {
  profile: string;
  systemKeySource: 'env' | 'profile' | null;
  /** A data service is set up, so that the gateway's own capability plane steps back. */
  configured: boolean;
}

export interface ServiceProfileView {
  name: string;
  environmentId: string;
  active: boolean;
  systemKeyId: string;
  data: { base: string; hasApiKey: boolean };
  center: { base: string };
  env: { base: string; hasToken: boolean };
}

/** The configuration as pages may see it: every secret is a flag. */
export interface ServicesPublicView {
  configured: boolean;
  environmentId: string;
  systemKeyId: string;
  systemKeySource: 'env' | 'profile' | null;
  activeProfile: string;
  profiles: ServiceProfileView[];
  data: { base: string; hasApiKey: boolean; hasAdminToken: boolean };
  center: { base: string };
  env: { base: string; hasToken: boolean };
}

/** The client's stored sign-in at the market. */
export interface MarketSessionDoc {
  user?: Record<string, unknown>;
  token?: string;
  /** Milliseconds since 1970. */
  at?: number;
  /** The market that gave it. Older clients left it out. */
  center?: string;
}

export interface ServiceProbe {
  name: 'data' | 'market' | 'env';
  label: string;
  url: string;
  ok: boolean;
  /** 0 when no answer came back. */
  status: number;
  error: 'timeout' | 'dns_failed' | 'refused' | 'unreachable' | null;
  ms: number;
  slow?: boolean;
}

export interface ServicesHealth {
  configured: boolean;
  environmentId: string;
  reachable: boolean;
  slow?: string[];
  checkedAt: string;
  timeoutMs?: number;
  services: ServiceProbe[];
  cached?: true;
}

/** A profile as the user fills it in. An empty key or token leaves the stored one alone. */
export interface ProfileForm {
  environmentId: string;
  systemKeyId?: string;
  data: { base: string; apiKey?: string };
  center: { base: string };
  env: { base: string; token?: string };
}

export type ProfilesChange =
  | ({ profile?: string; activate: true } & ProfileForm)
  | ({ action: 'create'; name: string } & ProfileForm)
  | { action: 'switch' | 'delete'; name: string };

/** Stands beside the data in the reply to a change. */
export interface ProfilesChanged {
  /** The settings hold from here on. */
  applied: true;
  action?: 'switch' | 'delete';
  /** Of a profile that was saved. */
  keyCheck?: DataKeyCheck;
}

/** What the pages learn of the web client, where every way leads through the page's own server. */
export interface WebClientView {
  mode: 'web';
  configured: boolean;
  environmentId: string;
  data: { base: string; hasApiKey: boolean };
  center: { base: string };
  env: { base: string; hasToken: boolean };
  chat: { enabled: boolean; model: string | null };
}

/** Where the data, market and environment services are. */
export const serviceSettings = call<null, ServicesPublicView>('GET', '/services');

/** The web client answers the same question, which tells it from the gateway. */
export const webClientSettings = call<null, WebClientView>('GET', serviceSettings.path);

/** Whether the configured servers answer. */
export const servicesHealth = call<null, ServicesHealth>('GET', '/services/health');

/** The service settings with all profiles, and word of what was saved and can't be read. */
export const serviceProfiles = call<null, ServicesPublicView & Damaged>('GET', '/config/services');
export const changeProfiles = call<ProfilesChange, ServicesPublicView>('POST', '/config/services');
