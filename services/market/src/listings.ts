import type { AppSummary } from '#contracts/market-apps';
import type { Listing } from '#contracts/market-releases';

/**
 * Which version of each app is online. That is kept apart from the catalogue, so that editing a category never touches
 * it, and from the versions' own states: an approved version need not be online.
 */
export {
  type AutoFollowDecision,
  decideAutoFollow,
  lastDecision,
  versionStateOf,
} from './apps/listings/auto-follow.ts';
export { completenessOf, listingCompleteness } from './apps/listings/completeness.ts';
export {
  changeListings,
  fileOf,
  getListing,
  type Ledger,
  readListings,
  STATES,
  setListing,
  writeListings,
} from './apps/listings/ledger.ts';

/** The version that people are shown. An app that has no record yet shows its highest published one. */
export function visibleVersion({ publishedVersion }: Pick<AppSummary, 'publishedVersion'>, listing: Listing | null) {
  if (!listing) return publishedVersion;
  return listing.state === 'listed' ? listing.currentVersion : null;
}
