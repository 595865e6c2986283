/*
 * Builds the list of apps that administrators search. The apps, catalogue and developers are
 * loaded alongside the facts about environments, and listings are read once for all rows. A row is
 * completed for every app before it is filtered, because the filters look at its computed states.
 */
import { textOf } from '#common';
import type { CenterAppRow } from '#contracts/market-center';
import { downloadsOf } from '../admin/app-views.ts';
import { ownerIdOf } from '../apps/owners.ts';
import type { EnvironmentClient } from '../environment-service/client.ts';
import { readListings } from '../listings.ts';
import { envFacts, freshnessOf } from './facts.ts';
import { centerContext, headOf, ownerOfId } from './reading.ts';
import { fourStates } from './states.ts';

/**
 * These names are both the query parameters read and the keys of `Filters`; a new one has no
 * effect until `matches` uses it.
 */
const FILTERS = ['q', 'type', 'status', 'listing', 'version', 'deploy'] as const;

/** What an administrator looks for; an empty text means any. */
type Filters = Record<(typeof FILTERS)[number], string>;

export async function centerApps(
  dataRoot: string,
  environments: EnvironmentClient,
  query: Partial<Record<string, string>>,
) {
  const filters = Object.fromEntries(FILTERS.map((name) => [name, textOf(query[name])])) as Filters;
  const [{ apps, catalog, developers }, facts] = await Promise.all([
    centerContext(dataRoot),
    envFacts(environments, 'releases'),
  ]);
  const listings = readListings(dataRoot);
  const rows: CenterAppRow[] = [];
  for (const app of apps) {
    const row = {
      ...headOf(app),
      description: app.description,
      owner: ownerOfId(await ownerIdOf(dataRoot, app), developers),
      versionCount: app.versionCount,
      downloads: downloadsOf(app),
      states: fourStates(app, catalog, facts, listings.get(app.appId) ?? null),
    };
    // `count` below is therefore the number of matches, not of all apps.
    if (matches(row, filters)) rows.push(row);
  }
  return { count: rows.length, env: freshnessOf(facts), filters, apps: rows };
}

/**
 * All filters given must hold. An empty `q` is contained in any text, so it excludes nothing.
 * `status` is satisfied by any of the four states, so `approved` there is wider than `approved` in
 * `version`.
 */
function matches({ appId, name, type, states }: CenterAppRow, filters: Filters): boolean {
  const q = filters.q.toLowerCase();
  const { app, version, deploy, listing } = states;
  return (
    (appId.toLowerCase().includes(q) || name.toLowerCase().includes(q)) &&
    (!filters.type || type === filters.type) &&
    (!filters.status || [app, version, deploy, listing].some(({ state }) => state === filters.status)) &&
    (!filters.listing || listing.state === filters.listing) &&
    (!filters.version || version.state === filters.version) &&
    (!filters.deploy || deploy.state === filters.deploy)
  );
}
