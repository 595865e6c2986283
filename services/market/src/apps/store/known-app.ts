import { Refusal } from '#common';
import type { AppSummary } from '#contracts/market-apps';
import { getApp, isValidAppId } from '../../store.ts';

/** The app that a path names; refuses one that isn't there. */
export async function knownApp(root: string, appId: string): Promise<AppSummary> {
  if (!isValidAppId(appId)) throw new Refusal('bad_request', 'appId 不合法');
  return existingApp(root, appId);
}

/** The same where an id that can't be one is merely unknown. */
export async function existingApp(root: string, appId: string): Promise<AppSummary> {
  const app = await getApp(root, appId);
  if (!app) throw new Refusal('app_not_found', `应用不存在：${appId}`);
  return app;
}
