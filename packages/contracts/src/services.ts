/** One named environment profile of the client. Keys and tokens never leave the processes that call the services. */
export interface ServiceProfile {
  environmentId: string;
  /** Id (never the key) of the project's system data key, which new apps inherit. */
  systemKeyId: string;
  data: {
    base: string;
    apiKey: string;
    /** The market gave the key, and has another one when this one has ended. */
    keyFromMarket?: true;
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
