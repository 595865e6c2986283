/*
 * Builds the two views a developer has of their own apps: the grouped list and the full page of
 * one app. Both compare the app's owner id with the signed-in developer; the list skips foreign
 * apps, while the page refuses them. States and blockers come from the same stored data and
 * environment facts, and the first action derived from the blockers decides an app's group.
 */
import { newestFirst, Refusal } from '#common';
import type { MyAppRow, MyAppsView } from '#contracts/market-center';
import type { PublicDev } from '#contracts/market-people';
import { reviewStep } from '../admin/overview.ts';
import { ownerIdOf } from '../apps/owners.ts';
import { existingApp } from '../apps/store/known-app.ts';
import { readCatalog } from '../catalog.ts';
import type { EnvironmentClient } from '../environment-service/client.ts';
import { readListings, versionStateOf } from '../listings.ts';
import { listApps } from '../store.ts';
import { appInWhole } from './app.ts';
import { buildBlockers, nextActionOf } from './blockers.ts';
import { envFacts, freshnessOf } from './facts.ts';
import { appAudit, developerIndex, headOf, versionHead } from './reading.ts';
import { fourStates } from './states.ts';

/** A developer's apps, by what they need. */
export async function myApps(dataRoot: string, environments: EnvironmentClient, dev: PublicDev): Promise<MyAppsView> {
  // The environments are read once for the whole list, not per app. Releases are requested too,
  // since without them a rolled back app would read as not deployed.
  const [apps, facts] = await Promise.all([listApps(dataRoot), envFacts(environments, 'releases')]);
  const catalog = readCatalog(dataRoot);
  const listings = readListings(dataRoot);
  const groups: MyAppsView['groups'] = { todo: [], doing: [], listed: [] };
  let count = 0;
  for (const app of apps) {
    if ((await ownerIdOf(dataRoot, app)) !== dev.id) continue;
    count++;
    // An app without a listing record is passed on as null, not undefined.
    const states = fourStates(app, catalog, facts, listings.get(app.appId) ?? null);
    const { blockers } = buildBlockers(app, catalog, facts);
    const row = { ...headOf(app), states, blockers, nextAction: nextActionOf(blockers) };
    groups[groupOf(row)].push(row);
  }
  // `count` includes only the developer's own apps and equals the sum of the three groups. A quota
  // that is missing or 0 is shown as 1.
  return {
    dev: nameOf(dev),
    quota: { used: count, total: dev.quota || 1 },
    env: freshnessOf(facts),
    groups,
    count,
  };
}

/** Everything about one app, for the developer who owns it. */
export async function myApp(dataRoot: string, environments: EnvironmentClient, dev: PublicDev, appId: string) {
  // An unknown app is refused before ownership is compared, so a missing app gives 404 and someone
  // else's gives 403.
  const app = await existingApp(dataRoot, appId);
  if ((await ownerIdOf(dataRoot, app)) !== dev.id)
    throw new Refusal('not_owner', '这不是你的应用：开发者只能看自己的应用（owner/collaborator 之外一律 403）');
  const [facts, developers, audit] = await Promise.all([
    envFacts(environments, 'releases'),
    developerIndex(dataRoot),
    appAudit(dataRoot, appId, 6),
  ]);
  const whole = await appInWhole(dataRoot, app, facts, developers);
  const { category, tags, changelog } = whole.states.catalog;
  const pending = app.versions.some(({ status }) => status === 'review');
  // Looks for the latest decision across all versions, not just the newest one. Submissions are
  // left out, so sending in a new version doesn't hide the result of the previous review.
  const [decided] = app.versions
    .flatMap(({ version, reviews }) => reviews.map((review) => ({ version, review })))
    .filter(({ review: { action } }) => action === 'approve' || action === 'reject')
    .sort(newestFirst(({ review }) => review.at));
  // The order of the spread matters: `versions`, `review` and `listing` must follow `whole` to
  // replace its fields of the same name. Submitting needs two things: no version in review, and a
  // newest version that is uploaded or rejected. An older rejected version is not enough, and an
  // app without versions can't be submitted.
  return {
    dev: nameOf(dev),
    ...whole,
    versions: app.versions.map((row) => ({
      ...versionHead(row),
      changelog: row.reviews.find(({ action, comment }) => action === 'submit' && comment)?.comment ?? '',
    })),
    review: {
      pending,
      latest: decided ? { version: decided.version, ...reviewStep(decided.review) } : null,
      gates: decided?.review.checks ?? [],
      canSubmit: !pending && ['uploaded', 'rejected'].includes(versionStateOf(app.versions[0]) ?? ''),
    },
    listing: { ...whole.listing, category, tags, changelog },
    audit,
    nextAction: nextActionOf(whole.blockers),
  };
}

function groupOf({ nextAction, states }: MyAppRow): keyof MyAppsView['groups'] {
  if (nextAction.code !== 'none' && nextAction.code !== 'listing_incomplete') return 'todo';
  return states.listing.state === 'listed' ? 'listed' : 'doing';
}

const nameOf = ({ id, name, email }: PublicDev) => ({ id, name: name || email, email });
