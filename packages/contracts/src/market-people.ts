/** What an account may do at each service, from nothing upwards. */
export const SERVICE_VALUES = {
  market: ['none', 'user', 'developer', 'reviewer', 'admin'],
  env: ['none', 'viewer', 'admin'],
  data: ['none', 'viewer', 'admin'],
  release: ['none', 'admin'],
} as const;

export type ServiceKey = keyof typeof SERVICE_VALUES;
export type ServiceRights = { [Key in ServiceKey]: (typeof SERVICE_VALUES)[Key][number] };
export const SERVICE_KEYS = Object.keys(SERVICE_VALUES) as ServiceKey[];

/** `ops` and `admin` are the built-in accounts, which may sign in to the console. */
export const ROLES = ['ops', 'admin', 'user'] as const;
export type MarketRole = (typeof ROLES)[number];

export type PersonStatus = 'pending' | 'active' | 'rejected' | 'disabled';

/** An account of the market as everybody may see it: without password and sessions. Times are ISO texts. */
export interface PublicUser {
  id: string;
  username: string;
  email: string;
  phone: string;
  name: string;
  status: PersonStatus;
  builtin: boolean;
  role: MarketRole;
  services: ServiceRights;
  approvals: { opsAt: string | null; adminAt: string | null };
  decidedBy: string | null;
  decidedAt: string | null;
  rejectReason: string | null;
  /** Registered from the developers' entry, which grants nothing. */
  requestedDeveloper: boolean;
  /** The apps that it may use. */
  appIds: string[];
  createdAt: string;
  approvedAt: string | null;
  lastLoginAt: string | null;
}

/** The profile under which a person publishes apps. */
export interface PublicDev {
  id: string;
  email: string;
  phone: string;
  name: string;
  status: PersonStatus;
  /** How many apps it may own. */
  quota: number;
  /** An environment of its own; empty: the shared one. */
  envId: string;
  createdAt: string;
  lastLoginAt: string | null;
  /** `register`: it has a password of its own, as older profiles do. */
  source: 'register' | 'user-sso' | 'user-unified';
  /** The account behind it; null until the two are linked. */
  ownerUserId: string | null;
}

/** A developer's wish to own more apps. */
export interface DevApply {
  id: string;
  devId: string;
  email: string;
  phone: string;
  wantApps: number;
  reason: string;
  status: 'pending' | 'approved' | 'rejected';
  createdAt: string;
  comment?: string;
  decidedAt?: string;
  decidedBy?: string;
  grantedQuota?: number;
  grantedEnvId?: string;
}

/** Whom somebody asks who has forgotten the password. */
export interface AccountContact {
  name: string;
  phone: string;
  email: string;
  note: string;
}
