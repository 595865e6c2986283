import { call } from './call.ts';
import type { AppSummary, DeliveryFields, VersionRow } from './market-apps.ts';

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

/** An app that somebody may use. */
export type GrantedApp = Pick<AppSummary, 'appId' | 'name' | 'description' | 'latestVersion' | 'updatedAt'> &
  DeliveryFields;

/** The market never tells a session's token: it travels in the cookie. */
interface SignedIn {
  user: PublicUser;
  expiresAt: string;
}

/** Whoever works at the console; null for a program that shows the administrators' token. */
export interface ConsoleAccount {
  user: string;
  role: string;
  account: { id: string; username: string; role: string } | null;
}

export const register = call<
  { email: string; name: string; password: string; confirm: string },
  { user: PublicUser; pending: true }
>('POST', '/market/api/v1/users/register');
export const signIn = call<{ identifier: string; password: string }, SignedIn>('POST', '/market/api/v1/users/login');
export const signOut = call('POST', '/market/api/v1/users/logout');
export const ownAccount = call<null, { user: PublicUser }>('GET', '/market/api/v1/auth/me');

/** The same as `signOut`, for programs too, which have no cookie. */
export const endSession = call('POST', '/market/api/v1/auth/logout');

/** Ends all sessions of the account but the one that this begins. */
export const changePassword = call<{ oldPassword: string; newPassword: string }, SignedIn>(
  'POST',
  '/market/api/v1/auth/password',
);
export const forgottenPassword = call<null, { contact: AccountContact | null }>(
  'GET',
  '/market/api/v1/users/account-contact',
);

/** The apps that the signed-in account may use. */
export const ownGrants = call<null, { user: PublicUser; count: number; apps: GrantedApp[] }>(
  'GET',
  '/market/api/v1/users/apps',
);

/** A code that carries the browser's session over to a client, which exchanges it within `expiresIn` seconds. */
export const issueCode = call<null, { code: string; expiresIn: number }>('POST', '/market/api/v1/sso/code');
export const exchangeCode = call<{ code: string }, { token: string; user: PublicUser }>(
  'POST',
  '/market/api/v1/sso/exchange',
);

/** Under either name. */
export type ConsoleLogin = ({ user: string } | { username: string }) & { password: string };

export const consoleSignIn = call<ConsoleLogin, ConsoleAccount & { expiresInSec: number }>(
  'POST',
  '/market/api/v1/console/login',
);
export const consoleSignOut = call('POST', '/market/api/v1/console/logout');
export const consoleAccount = call<null, ConsoleAccount & { builtin: boolean }>('GET', '/market/api/v1/console/me');

export const listUsers = call<{ status?: string }, { count: number; users: PublicUser[] }>(
  'GET',
  '/market/api/v1/users',
);
export const approveUser = call<null, { user: PublicUser }>('POST', '/market/api/v1/users/:id/approve');
export const rejectUser = call<{ comment: string }, { user: PublicUser }>('POST', '/market/api/v1/users/:id/reject');
export const setUserStatus = call<{ status: 'active' | 'disabled' }, { user: PublicUser }>(
  'POST',
  '/market/api/v1/users/:id/status',
);

/** Names all apps that the account may use from now on. */
export const setUserApps = call<{ appIds: string[] }, { user: PublicUser }>('POST', '/market/api/v1/users/:id/grants');
export const setUserRights = call<{ services: Partial<ServiceRights> }, { user: PublicUser }>(
  'POST',
  '/market/api/v1/users/:id/services',
);

/** Without a new password the market makes one up, and tells it this once. */
export const resetPassword = call<
  { newPassword?: string },
  { user: PublicUser; generated: boolean; password?: string }
>('POST', '/market/api/v1/users/:id/password-reset');

/** A developer as administrators see them: with the ids of their apps. */
export interface Developer extends PublicDev {
  used: number;
  apps: string[];
}

/** An app as its developer's list shows it. */
export interface OwnApp
  extends Pick<AppSummary, 'appId' | 'name' | 'type' | 'description' | 'latestVersion' | 'updatedAt' | 'versionCount'> {
  /** Newest first, each with its last few reviews. */
  versions: Pick<VersionRow, 'version' | 'status' | 'statusLabel' | 'uploadedAt' | 'trusted' | 'reviews'>[];
}

/** What a developer owns, and may own. */
export interface DevView {
  dev: PublicDev;
  apps: OwnApp[];
  used: number;
  quota: number;
  /** The latest of their wishes. */
  applies: DevApply[];
}

export const listDevelopers = call<{ status?: string }, { count: number; devs: Developer[] }>(
  'GET',
  '/market/api/v1/devs',
);
export const approveDeveloper = call<null, { dev: PublicDev }>('POST', '/market/api/v1/devs/:id/approve');
export const rejectDeveloper = call<{ comment: string }, { dev: PublicDev }>('POST', '/market/api/v1/devs/:id/reject');
export const setDeveloperStatus = call<{ status: 'active' | 'disabled' }, { dev: PublicDev }>(
  'POST',
  '/market/api/v1/devs/:id/status',
);

/** `closedApplies`: the wishes that the new quota covers. */
export const setQuota = call<{ quota: number; envId: string }, { dev: PublicDev; closedApplies: string[] }>(
  'POST',
  '/market/api/v1/devs/:id/quota',
);
export const listApplies = call<null, { applies: DevApply[]; reconciled: number }>('GET', '/market/api/v1/dev-applies');
export const decideApply = call<
  { decision: 'approve' | 'reject'; comment: string; quota?: number; envId?: string },
  { apply: DevApply }
>('POST', '/market/api/v1/dev-applies/:id');

/** Makes a developer's session of the account's. Its end is told in milliseconds since 1970. */
export const enterAsDeveloper = call<null, { dev: PublicDev; expiresAt: number; created: boolean }>(
  'POST',
  '/market/api/v1/dev/sso',
);
export const developerSignIn = call<
  { email: string; password: string },
  { dev: PublicDev; expiresAt: number; user?: PublicUser }
>('POST', '/market/api/v1/dev/login');
export const leaveAsDeveloper = call('POST', '/market/api/v1/dev/logout');

/** Administrators own no apps: for them `dev` is null. */
export const ownDeveloper = call<null, DevView | { admin: boolean; dev: null; apps: OwnApp[] }>(
  'GET',
  '/market/api/v1/dev/me',
);
export const applyForApps = call<{ wantApps: number | null; reason: string }, { apply: DevApply }>(
  'POST',
  '/market/api/v1/dev/apply',
);
