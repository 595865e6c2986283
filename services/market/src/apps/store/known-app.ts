import { Refusal } from '#common';
import type { AppSummary } from '#contracts/market-apps';
import { getApp, isValidAppId } from '../../store.ts';

/** The app that a path names; refuses one that isn't there. */
export async function knownApp(dataRoot: string, appId: string): Promise<AppSummary> {
  if (!isValidAppId(appId)) throw new Refusal('bad_request', 'appId 不合法');
  return existingApp(dataRoot, appId);
}

/** The same where an id that can't be one is merely unknown. */
export async function existingApp(dataRoot: string, appId: string): Promise<AppSummary> {
  const app = await getApp(dataRoot, appId);
  if (!app) throw unknownApp(appId);
  return app;
}

export const unknownApp = (appId: string) => new Refusal('app_not_found', `应用不存在：${appId}`);
