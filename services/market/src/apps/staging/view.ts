/*
 * Joins the stored record of a review environment with its present state for display, and picks
 * which version's record to show. The live answer wins for the version, since a later submission
 * may have replaced what the record names; the record supplies the rest, and the status is null
 * when the service can't tell.
 */
import type { AppSummary, ReviewEnvRecord, ReviewEnvView } from '#contracts/market-apps';
import type { EnvironmentClient } from '../../environment-service/client.ts';
import type { Settings } from '../../settings.ts';
import { readMeta } from '../../store.ts';
import { reviewConsoleUrl, reviewEnvNow } from './review-environments.ts';

export async function reviewEnvView(
  { settings, environments }: { settings: Pick<Settings, 'publicBase'>; environments: EnvironmentClient },
  appId: string,
  found: ReviewEnvRecord | null,
): Promise<ReviewEnvView> {
  const ok = found?.ok === true;
  const now = await reviewEnvNow(environments, found);
  return {
    ok,
    appId,
    envId: found?.envId ?? null,
    version: now?.appVersion || found?.version || null,
    status: now?.status || null,
    error: found ? (found.error ?? (ok ? null : 'not_ready')) : 'no_review_env',
    consoleUrl: reviewConsoleUrl(settings),
    at: found?.at ?? null,
    cleanedAt: found?.cleanedAt ?? null,
    cleanupError: found?.cleanupError ?? null,
    skipped: found?.skipped ?? null,
  };
}

/** That of the version under review, else of the highest version that had one. */
export async function latestReviewEnvOf(
  dataRoot: string,
  { appId, versions }: AppSummary,
): Promise<ReviewEnvRecord | null> {
  // Versions under review come first, and going over them again in the full list changes nothing:
  // one with a record would have ended the loop.
  const waits = versions.filter(({ status }) => status === 'review');
  for (const { version } of [...waits, ...versions]) {
    const reviewEnv = (await readMeta(dataRoot, appId, version))?.reviewEnv;
    if (reviewEnv) return { ...reviewEnv, version: reviewEnv.version || version };
  }
  return null;
}
