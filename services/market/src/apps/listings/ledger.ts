import path from 'node:path';
import { DamagedDocument, documentStore, isRecord, Refusal, textOf } from '#common';
import { type FollowReason, LISTING_STATES, type Listing, type ListingState } from '#contracts/market-releases';

export const STATES = LISTING_STATES;

/** By app id. */
export type Ledger = Map<string, Listing>;

export function fileOf(dataRoot: string): string {
  return path.join(dataRoot, 'listings.json');
}

/** A ledger that can't be read counts as empty, so that pages have something to show; no change overwrites it. */
export function readListings(dataRoot: string): Ledger {
  try {
    return new Map(Object.entries(documentOf(dataRoot).read()));
  } catch {
    return new Map();
  }
}

export function getListing(dataRoot: string, appId: string): Listing | null {
  return readListings(dataRoot).get(appId) ?? null;
}

/**
 * Every change goes through here, one after another. Whoever decides by what the ledger says reads it in there. A ledger
 * that can't be read refuses all changes until somebody has mended it.
 */
export async function changeListings<T>(dataRoot: string, edit: (ledger: Ledger) => Promise<T> | T): Promise<T> {
  try {
    return await documentOf(dataRoot).change(async (stored) => {
      const ledger = new Map(Object.entries(stored));
      const result = await edit(ledger);
      for (const appId of Object.keys(stored)) delete stored[appId];
      Object.assign(stored, Object.fromEntries(ledger));
      return result;
    });
  } catch (error) {
    throw error instanceof DamagedDocument ? damaged(error) : error;
  }
}

/** Refuses what would end in a change that can't be made. */
export function requireReadable(dataRoot: string): void {
  try {
    documentOf(dataRoot).read();
  } catch (error) {
    throw error instanceof DamagedDocument ? damaged(error) : error;
  }
}

/** Replaces the whole ledger. */
export async function writeListings(dataRoot: string, ledger: Ledger): Promise<void> {
  await changeListings(dataRoot, (stored) => {
    stored.clear();
    for (const [appId, listing] of ledger) stored.set(appId, listing);
  });
}

export async function setListing(
  dataRoot: string,
  appId: string,
  patch: Partial<Listing>,
  { by = 'system:auto_follow' } = {},
): Promise<Listing> {
  return changeListings(dataRoot, (ledger) => patchListing(ledger, appId, patch, by));
}

/** The same inside a change that has more to decide. */
export function patchListing(ledger: Ledger, appId: string, patch: Partial<Listing>, by: string): Listing {
  const listing = {
    ...(ledger.get(appId) ?? listingIn({})),
    ...patch,
    updatedAt: new Date().toISOString(),
    updatedBy: by,
  };
  ledger.set(appId, listing);
  return listing;
}

function documentOf(dataRoot: string) {
  return documentStore(fileOf(dataRoot), ledgerIn);
}

function ledgerIn(found: unknown = {}): Record<string, Listing> | null {
  if (!isRecord(found)) return null;
  const listings = Object.entries(found).filter(([, listing]) => isRecord(listing));
  return Object.fromEntries(listings.map(([appId, listing]) => [appId, listingIn(listing as Record<string, unknown>)]));
}

/** What a stored record means; operators edit the file by hand. */
function listingIn(found: Record<string, unknown>): Listing {
  const { state } = found;
  const text = (name: keyof Listing) => (typeof found[name] === 'string' ? found[name] : null);
  return {
    currentVersion: text('currentVersion'),
    state: STATES.includes(state as ListingState) ? (state as ListingState) : 'unlisted',
    autoFollow: found.autoFollow !== false,
    updatedAt: textOf(found.updatedAt),
    updatedBy: textOf(found.updatedBy),
    lastReason: text('lastReason') as FollowReason | null,
    lastSyncAt: text('lastSyncAt'),
    releasedAt: text('releasedAt'),
    releasedBy: text('releasedBy'),
    releaseNote: text('releaseNote'),
    trialVersion: text('trialVersion'),
    trialAt: text('trialAt'),
    trialBy: text('trialBy'),
  };
}

function damaged({ fault }: DamagedDocument): Refusal {
  console.warn(`[market] 上架记录 listings.json 无法读取：${fault}`);
  return new Refusal('listings_damaged', '上架记录（listings.json）已损坏，修复之前不能更改');
}
