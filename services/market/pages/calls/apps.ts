import { requestOf } from '#contracts/call';
import { ENVIRONMENT_WORK_MS } from '#contracts/environment-work';
import * as calls from '#contracts/market-apps';
import * as releases from '#contracts/market-releases';
import { askMarket, type CallOptions } from './market.ts';

export const loadHealth = (options?: CallOptions) => askMarket(calls.marketHealth, {}, null, options);
export const loadStore = () => askMarket(calls.listPublicApps, {}, {});
export const loadApp = (appId: string, signal?: AbortSignal) => askMarket(calls.publicApp, { appId }, null, { signal });

export const versionsOf = (appId: string, signal: AbortSignal) =>
  askMarket(calls.listVersions, {}, { appId }, { signal });

/** Where a version's package is sent. */
export const uploadAddress = (appId: string, version: string) =>
  requestOf(calls.uploadVersion, { appId, version }, null).address;
export const submitVersion = (appId: string, version: string) => askMarket(calls.submitVersion, {}, { appId, version });
export const takeOffline = (appId: string, version: string) =>
  askMarket(calls.takeOffline, {}, { appId, version, comment: '控制台下架' });

/** What was decided about an app's versions, or about everybody's. */
export const listReviews = (signal: AbortSignal, appId?: string) =>
  askMarket(calls.listReviews, {}, { appId }, { signal });
export const reviewVersion = (review: calls.Review, options: CallOptions) =>
  askMarket(calls.reviewVersion, {}, review, options);

export const reviewEnvOf = (appId: string, signal: AbortSignal) =>
  askMarket(calls.reviewEnv, { appId }, null, { signal });
/** It is taken down, made and filled anew, each of which may take its time. */
export const rebuildReviewEnv = (appId: string) =>
  askMarket(calls.rebuildReviewEnv, { appId }, null, { timeoutMs: 3 * ENVIRONMENT_WORK_MS.page });

export const releaseOf = (appId: string, signal?: AbortSignal) =>
  askMarket(releases.appRelease, { appId }, null, { signal });
export const releaseStatusOf = (appId: string, signal: AbortSignal) =>
  askMarket(releases.appReleaseStatus, { appId }, null, { signal });

/** The market ends what takes too long, environment by environment, and knows better than a limit here how it went. */
const NO_LIMIT = { timeoutMs: 0 };

export const releaseVersion = (appId: string, version: string, plan: releases.ReleasePlan) =>
  askMarket(releases.releaseVersion, { appId }, { version, note: '控制台发布', ...plan }, NO_LIMIT);
export const rollBack = (appId: string, version: string) =>
  askMarket(releases.rollBack, { appId }, { version, note: '控制台回退' }, NO_LIMIT);
export const setTrial = (appId: string, version: string) =>
  askMarket(releases.setTrial, { appId }, { version, note: '控制台设置体验版' });
export const clearTrial = (appId: string) => askMarket(releases.clearTrial, { appId });
