import { call } from './call.ts';

/** The newest release, as a feed describes it. */
export interface LatestRelease {
  version: string;
  size: number;
  sha256: string;
  signatureB64: string;
  downloadKey: string;
  url: string;
  mandatory: boolean;
  /** The lowest version for which this update stays optional. */
  minFrom: string;
  notes: string;
  changelog: string[];
  publishedAt: unknown;
  platform: string;
}

export type UpdateErrorKind =
  | 'dns'
  | 'timeout'
  | 'tls'
  | 'connect'
  | 'http'
  | 'parse'
  | 'disk'
  | 'permission'
  | 'signature'
  | 'sha256'
  | 'size'
  | 'install'
  | 'health'
  | 'busy'
  | 'no_trust_root'
  | 'offline'
  | 'unknown';

export interface UpdateAttempt {
  feed: string;
  kind: UpdateErrorKind;
  message: string;
}

export interface RejectedFeed {
  feed: string;
  reason: 'insecure_url';
}

/** Whether a newer client exists. `checkedAt` is in milliseconds since 1970. */
export type UpdateCheckView =
  | { state: 'idle'; enabled: false; current: string; latest: null; checkedAt: number }
  | {
      state: 'failed';
      enabled: true;
      current: string;
      latest: null;
      error: { kind: UpdateErrorKind; message: string };
      attempts: UpdateAttempt[];
      rejected: RejectedFeed[];
      checkedAt: number;
    }
  | {
      state: 'available' | 'up_to_date' | 'ahead';
      enabled: true;
      current: string;
      latest: LatestRelease;
      forced: boolean;
      source: string;
      rejected: RejectedFeed[];
      checkedAt: number;
    };

export type UpdateState =
  'idle' | 'checking' | 'available' | 'downloading' | 'ready' | 'applying' | 'failed' | 'up_to_date' | 'ahead';

/** What the desktop client's updater knows at a moment. Times are in milliseconds since 1970, 0 for never. */
export interface UpdateStatus {
  state: UpdateState;
  current: string;
  /** Only its version is known when an installer waits and nothing else was kept. */
  latest: LatestRelease | Pick<LatestRelease, 'version'> | null;
  forced: boolean;
  /** The update can only be fetched and installed by hand. */
  manualOnly: boolean;
  error: { kind: UpdateErrorKind; message: string; cause?: UpdateErrorKind; attempts?: UpdateAttempt[] } | null;
  percent: number;
  /** In bytes, as `total`; what an earlier attempt brought counts too. */
  received: number;
  total: number;
  /** A chat turn is running, so the client can't restart now. */
  busy: boolean;
  autoCheck: boolean;
  trustRoot: boolean;
  /** An installed client, no development run. */
  packaged: boolean;
  checkedAt: number;
  downloadedAt: number;
  /** A version that failed here; it is never installed by itself again. */
  blockedVersion: string;
  note: string;
  installOn: string;
}

/** What a page may ask of a check. */
export interface UpdateCheckOptions {
  /** The user asked, and waits. */
  manual?: boolean;
  /** Switches the checks by schedule on or off. */
  autoCheck?: boolean;
  /** Only takes over `autoCheck` and asks nobody. */
  skip?: boolean;
  timeoutMs?: number;
}

export type ApplyReason =
  'not_packaged' | 'not_ready' | 'busy' | 'size' | 'sha256' | 'signature' | 'no_trust_root' | 'disk' | 'install';

export type ApplyResult = { ok: true; state: 'applying' } | { ok: false; reason: ApplyReason; state: UpdateState };

/** Whether there is a newer client than `current`. Nothing is downloaded. */
export const updateCheck = call<{ current: string; platform?: string }, UpdateCheckView>('GET', '/update/check');
