/*
 * Derives an app's state from its summary, the catalog, the environment facts and its listing
 * record, and stores nothing itself. `fourStates` joins the separate answers, while `listingOf`
 * adds the auto-follow decision. Both take the visible listing from `shownListing`, so they agree
 * on its state and current version.
 */
import type { AppSummary } from '#contracts/market-apps';
import type { MarketCatalog } from '#contracts/market-catalog';
import {
  type AppState,
  type DeployBlock,
  type FourStates,
  type ListingView,
  STATE_LABELS,
} from '#contracts/market-center';
import type { Listing, ListingState } from '#contracts/market-releases';
import { isExternal } from '../apps/types.ts';
import { resolveAppCatalog } from '../catalog.ts';
import { decideAutoFollow, versionStateOf, visibleVersion } from '../listings.ts';
import { mapDeployState, nowhere } from './deploy-state.ts';
import type { EnvFacts } from './facts.ts';

/** Where an app stands. It is only derived: what the store, the listings and the environments say stays the source. */
export function fourStates(
  app: AppSummary,
  catalog: MarketCatalog,
  facts: EnvFacts | null,
  listing: Listing | null,
): FourStates {
  const external = isExternal(app);
  // The first version counts as the latest. An external app gets null here and so reports no
  // version; an app with an empty list reports null as well, but keeps `hasArtifact` true.
  const latest = external ? null : app.versions[0];
  const version = versionStateOf(latest);
  const state = mapAppState(app);
  return {
    app: { state, label: STATE_LABELS.app[state] },
    version: {
      state: version,
      label: external ? '无制品（外链）' : version && STATE_LABELS.version[version],
      version: latest?.version ?? null,
      hasArtifact: !external,
    },
    deploy: deployBlock(app, facts),
    listing: shownListing(app, listing),
    catalog: resolveAppCatalog(app, catalog),
  };
}

export function mapAppState({ versions }: Pick<AppSummary, 'versions'>): AppState {
  return versions.length > 0 ? 'active' : 'draft';
}

/** What an app without a record counts as. */
export function mapListingState({ publishedVersion }: Pick<AppSummary, 'publishedVersion'>): ListingState {
  return publishedVersion ? 'listed' : 'unlisted';
}

/** What people see of an app, and whether that would follow production by itself. */
export function listingOf(
  app: AppSummary,
  facts: EnvFacts | null,
  completeness: number,
  listing: Listing | null,
): ListingView {
  // Facts that aren't ok are withheld from the auto-follow decision, although `deployBlock` still
  // shows their machines and marks them stale.
  const envVms = facts?.ok ? facts.vms : null;
  // `enabled` below is a separate matter from `eligible`: just an explicit false turns it off, so
  // an app without a record counts as enabled.
  const { eligible, targetVersion, reason } = decideAutoFollow({ app, listing, envVms, completeness });
  return {
    ...shownListing(app, listing),
    record: listing,
    autoFollow: {
      enabled: listing?.autoFollow !== false,
      eligible,
      targetVersion,
      reason,
      lastSyncAt: listing?.lastSyncAt ?? null,
    },
  };
}

function shownListing(app: AppSummary, listing: Listing | null): FourStates['listing'] {
  // The record's state wins; `publishedVersion` decides where there is no record.
  const state = listing?.state ?? mapListingState(app);
  return { state, label: STATE_LABELS.listing[state], currentVersion: visibleVersion(app, listing) };
}

function deployBlock(app: AppSummary, facts: EnvFacts | null): DeployBlock {
  if (isExternal(app)) {
    const label = STATE_LABELS.deploy.not_applicable;
    return { ...nowhere(), state: 'not_applicable', label, stale: false, asOf: null, applicable: false };
  }
  // Without facts the block is stale, `asOf` is null and the reason is whatever the mapping found,
  // or null. With facts that aren't ok, their own reason fills in when the mapping has none.
  const found = mapDeployState(app, facts?.vms ?? null, facts?.releases ?? null);
  return {
    ...found,
    label: STATE_LABELS.deploy[found.state],
    stale: !facts?.ok,
    asOf: facts?.asOf ?? null,
    reason: found.reason ?? (facts?.ok ? null : (facts?.reason ?? null)),
    applicable: true,
  };
}
