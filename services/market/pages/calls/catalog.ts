/*
 * Reads the market's catalog and changes its categories, tags and the way apps are presented. Each
 * function is a single `askMarket` call whose reply goes back unchanged, so a refusal shows in
 * `ok`.
 */
import * as calls from '#contracts/market-admin';
import type { CatalogCategory, CatalogTag, MarketCatalog } from '#contracts/market-catalog';
import { askMarket } from './market.ts';

export const loadCatalog = (signal: AbortSignal) => askMarket(calls.adminCatalog, {}, null, { signal });

export const createCategory = (category: CatalogCategory) => askMarket(calls.createCategory, {}, category);
/**
 * The id names the entry in the path and is left out of the type of what is sent. A variable that
 * still has an `id` passes the type check, though, and is sent with it.
 */
export const updateCategory = (id: string, category: Omit<CatalogCategory, 'id'>) =>
  askMarket(calls.updateCategory, { id }, category);
export const deleteCategory = (id: string) => askMarket(calls.deleteCategory, { id });

export const createTag = (tag: CatalogTag) => askMarket(calls.createTag, {}, tag);
export const updateTag = (id: string, tag: Omit<CatalogTag, 'id'>) => askMarket(calls.updateTag, { id }, tag);
export const deleteTag = (id: string) => askMarket(calls.deleteTag, { id });

export const presentApp = (appId: string, shown: calls.AppPresentation) =>
  askMarket(calls.presentApp, { appId }, shown);
export const featureApps = (appIds: string[]) => askMarket(calls.featureApps, {}, { appIds });
export const announce = (announcement: MarketCatalog['announcement']) => askMarket(calls.announce, {}, announcement);
