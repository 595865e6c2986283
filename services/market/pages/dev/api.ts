import type { AppSummary, ReviewRecord, VersionStatus } from '#contracts/market-apps';
import type { DevApply, PublicDev } from '#contracts/market-people';
import { type Reply, request } from '#kit';

const API = '/market/api/v1';

export interface OwnVersion {
  version: string;
  status: VersionStatus;
  uploadedAt: string;
  /** The last few, oldest first. */
  reviews: Pick<ReviewRecord, 'action' | 'comment'>[];
}

export interface OwnApp extends Pick<AppSummary, 'appId' | 'name' | 'latestVersion' | 'updatedAt' | 'versionCount'> {
  /** Newest first. */
  versions: OwnVersion[];
}

/** What a developer owns, and may own. */
export interface DevView {
  dev: PublicDev;
  apps: OwnApp[];
  used: number;
  quota: number;
  applies: DevApply[];
}

export const artifactUrl = (appId: string, version: string) =>
  `${API}/artifacts/${encodeURIComponent(appId)}/${encodeURIComponent(version)}`;

export const loadHealth = () => request(`${API}/health`);
export const loadView = () => request(`${API}/dev/me`);
/** Makes a developer's session of the account's. */
export const enterAsDeveloper = () => request(`${API}/dev/sso`, { body: {} });
export const leave = () => request(`${API}/dev/logout`, { method: 'POST' });
export const loadApp = (appId: string) => request(`${API}/apps/${encodeURIComponent(appId)}`);
export const submitVersion = (appId: string, version: string) =>
  asDeveloper(() => request(`${API}/submissions`, { body: { appId, version } }));
export const applyForApps = (wantApps: number | null, reason: string) =>
  asDeveloper(() => request(`${API}/dev/apply`, { body: { wantApps, reason } }));

/** Asks once more where the developer's session has ended and the account's, which makes another one, has not. */
export async function asDeveloper<T>(ask: () => Promise<Reply<T>>): Promise<Reply<T>> {
  const reply = await ask();
  if (reply.status !== 401) return reply;
  if ((await enterAsDeveloper()).ok) return ask();
  return { ...reply, message: '登录已过期，请在新标签页重新登录，再回到这里重试' };
}
