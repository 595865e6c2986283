import { call } from './call.ts';

export const ROLES = ['admin', 'operator', 'viewer'] as const;
export type Role = (typeof ROLES)[number];

/** Who is calling, whichever way they signed in. Settings of one's own are kept under `id`. */
export interface AccountRef {
  id: string;
  /** A `Role` for a local account; the market has roles of its own. */
  role: string;
  source: 'local' | 'market';
}

/** The local account behind a request; nobody when both are null. */
export interface Actor {
  username: string | null;
  role: string | null;
}

/** The account that signed in through the market. */
export interface MarketUser {
  username: string;
  email: string;
  role: string;
  /** Its rights on the project's services; null in sessions stored before there were any. */
  services: Record<string, unknown> | null;
}

/** What the pages show about who is signed in. */
export interface AccountStatus {
  /** A local account exists. */
  initialized: boolean;
  mode: 'market' | 'local' | 'key';
  currentUser: string | null;
  email: string | null;
  role: string | null;
  services: Record<string, unknown> | null;
  source: 'market' | 'local' | null;
  /** A data key is in force. */
  dataKey: boolean;
}

/** How fetching the project's read-only data key from the market went. */
export type BaseKeyResult =
  | { ok: true; keyId: string | null; environmentId: string | null; dataBase: string; kind: string }
  | { ok: true; cached: true }
  | { ok: false; status?: number; reason: string; message: string };

/** What the data service said about a key. `ok` is null when it could not be asked. */
export type DataKeyCheck =
  | { ok: true; status: number; appId: string | null; environmentId: string | null }
  | { ok: false | null; status: number; reason: string; message: string };

/** Where the market sends the browser after a sign-in: a page of the gateway. */
export const MARKET_CALLBACK = '/auth/market-callback';

/** Who is signed in, if anybody. */
export const accountStatus = call<null, AccountStatus>('GET', '/auth/status');

/** Ends the session of this client, and the market's as well. */
export const signOut = call<null, { loggedOut: true }>('POST', '/auth/logout');

/** Has the gateway fetch the project's read-only data key for whoever is signed in. */
export const refreshDataKey = call<null, BaseKeyResult>('POST', '/auth/refresh-data-key');
