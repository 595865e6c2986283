/*
 * Joins the install folder's update config and build version with a check of the feeds, and shapes
 * the outcome into one view. The config comes first, because it can end the matter before a
 * request goes out; success or failure of the check then decides which fields the view carries.
 */
import { installRoot } from '#common';
import type { UpdateCheckView } from '#contracts/updates';
import { checkForUpdate, readUpdateConfig } from '#runtime/update-core';
import { buildInfo } from './version.ts';

/**
 * Counts per feed, so two silent feeds can take ten seconds.
 */
const FEED_LIMIT_MS = 5000;

/** Whether a newer client exists than `version`, or than the installed one. Nothing is downloaded. */
export async function updateView(version?: string, platform?: string): Promise<UpdateCheckView> {
  const { config, rejected } = readUpdateConfig(installRoot());
  // An empty text counts as absent, hence `||`; 0.0.0 still is a valid version to compare.
  const current = version || buildInfo().version || '0.0.0';
  if (!config.enabled) return { state: 'idle', enabled: false, current, latest: null, checkedAt: Date.now() };
  const result = await checkForUpdate({
    current,
    platform: platform || undefined,
    timeoutMs: FEED_LIMIT_MS,
    config,
    feeds: config.feed,
    rejected,
  });
  const { checkedAt } = result;
  if (result.ok) {
    const { state, latest, forced, source } = result;
    return { state, enabled: true, current, latest, forced, source, rejected, checkedAt };
  }
  const { attempts, error } = result;
  const { kind, message } = error;
  return {
    state: 'failed',
    enabled: true,
    current,
    latest: null,
    error: { kind, message },
    attempts,
    rejected,
    checkedAt,
  };
}
