/*
 * Binds the calls with which administrators read the market to `askMarket`: values for the path go
 * second, a filter third, and the reply is returned unchanged, so callers check `ok`.
 */
import * as calls from '#contracts/market-admin';
import { askMarket } from './market.ts';

/**
 * Only here may the signal be left out.
 */
export const loadOverview = (signal?: AbortSignal) => askMarket(calls.adminOverview, {}, null, { signal });
export const readAudit = (filter: { limit: string | number; action?: string; target: string }, signal: AbortSignal) =>
  askMarket(calls.readAudit, {}, filter, { signal });
export const loadReviewQueue = (signal: AbortSignal) => askMarket(calls.reviewQueue, {}, null, { signal });

export const listApps = (signal: AbortSignal, filter: calls.AppFilter = {}) =>
  askMarket(calls.adminApps, {}, filter, { signal });
export const showApp = (appId: string, signal: AbortSignal) => askMarket(calls.adminApp, { appId }, null, { signal });
