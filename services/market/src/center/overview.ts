/*
 * Gathers the center's start page: counts, open to-dos, recent activity and the use of the
 * environments. Independent reads run at once, and the review queue follows because it needs the
 * apps and developers they return. Counts cover the full lists, while the to-dos are cut to a few
 * of each kind. Unreadable environments don't stop the page; they show up through `stale` and a
 * null `deployUnknown`.
 */
import type { EnvFreshness } from '#contracts/market-center';
import { downloadsOf } from '../admin/app-views.ts';
import { recentReviews } from '../admin/overview.ts';
import { buildReviewQueue } from '../admin/review-queue.ts';
import { applyTodo, devTodo, isPending, reviewTodo } from '../admin/todos.ts';
import { readAudit } from '../audit.ts';
import { resolveAppCatalog } from '../catalog.ts';
import { listApplies } from '../devs.ts';
import type { EnvironmentClient } from '../environment-service/client.ts';
import { listUsers } from '../users.ts';
import { type EnvFacts, envFacts, freshnessOf } from './facts.ts';
import { ENV_TYPE_SPEC } from './fixed.ts';
import { centerContext, headOf } from './reading.ts';

const MOST_REVIEWS = 8;
/**
 * Applied to pending developers and to applications separately, so with eight reviews the page
 * holds at most 8 + 3 + 3 = 14 to-dos.
 */
const MOST_PEOPLE = 3;

/** What the center opens with. */
export async function centerOverview(dataRoot: string, environments: EnvironmentClient) {
  // Releases are not requested, because no single app's deployment state is worked out here.
  const [context, users, applies, recentAudit, facts] = await Promise.all([
    centerContext(dataRoot),
    listUsers(dataRoot),
    listApplies(dataRoot),
    readAudit(dataRoot, { limit: 8 }),
    envFacts(environments, 'hosts', 'alerts', 'overview'),
  ]);
  const { apps, catalog, developers } = context;
  const queue = await buildReviewQueue(dataRoot, apps, developers);
  // The index is an empty map when developers can't be read, so both developer counts are then 0
  // and the page still loads.
  const pendingDevs = [...developers.values()].filter(isPending);
  return {
    counts: {
      apps: apps.length,
      publishedApps: apps.filter(({ publishedVersion }) => publishedVersion).length,
      reviewVersions: queue.length,
      devs: developers.size,
      pendingDevs: pendingDevs.length,
      pendingUsers: users.filter((user) => !user.builtin && isPending(user)).length,
      downloads: apps.reduce((sum, app) => sum + downloadsOf(app), 0),
      deployUnknown: facts.ok ? 0 : null, // a list that was read leaves no app's deployment unknown
    },
    todos: [
      ...queue.slice(0, MOST_REVIEWS).map(reviewTodo),
      ...pendingDevs.slice(0, MOST_PEOPLE).map((dev) => devTodo(dev, '#/people')),
      ...applies
        .filter(isPending)
        .slice(0, MOST_PEOPLE)
        .map((apply) => applyTodo(apply, '#/people')),
    ],
    recentReviews: recentReviews(apps),
    recentAudit,
    recentApps: apps.slice(0, 5).map((app) => ({
      ...headOf(app),
      publishedVersion: app.publishedVersion,
      category: resolveAppCatalog(app, catalog).category,
    })),
    env: { ...freshnessOf(facts), ...usageOf(facts) },
  };
}

/** Counts are 0 where nothing could be read; `stale` then says so. */
function usageOf({ quota, usage, vms, hosts, alerts }: EnvFacts) {
  // With the service down, `total` is 0 and only the freshness fields beside it show that this is
  // no real count. These fields are spread after those, so a `stale` or `reason` added here would
  // overwrite them; `satisfies` checks no more than that its type fits.
  return {
    envTypeSpec: ENV_TYPE_SPEC,
    quota,
    usage,
    running: vms?.filter(({ status }) => status === 'running').length ?? 0,
    total: vms?.length ?? 0,
    hostsOnline: hosts?.filter(({ online }) => online).length ?? 0,
    hostsTotal: hosts?.length ?? 0,
    openAlerts: alerts?.filter(({ status }) => status === 'open').length ?? 0,
  } satisfies Record<string, unknown> & Partial<EnvFreshness>;
}
