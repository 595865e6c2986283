/*
 * Gathers the opening page of the console: counts, to-dos, the latest reviews, apps and audit
 * entries, and the featured slots. Applications that can be closed without an administrator are
 * settled first; then apps, catalogue and developers are read once and handed to the builders that
 * need them. The review queue feeds both a count and the to-dos. The helpers for review steps and
 * recent reviews are exported, so other views can show reviews in the same form.
 */
import { newestFirst } from '#common';
import type { AdminOverview, AdminTodo, RecentReview, ReviewQueueRow, ReviewStep } from '#contracts/market-admin';
import type { AppSummary, ReviewRecord } from '#contracts/market-apps';
import type { DevApply, PublicDev, PublicUser } from '#contracts/market-people';
import { readAudit } from '../audit.ts';
import { readCatalog, resolveAppCatalog } from '../catalog.ts';
import { listApplies, listDevs, reconcileApplies } from '../devs.ts';
import { type Settings, VERSION } from '../settings.ts';
import { listApps } from '../store.ts';
import { listUsers } from '../users.ts';
import { downloadsOf, typeLabelOf } from './app-views.ts';
import { catalogView } from './catalog-view.ts';
import { buildReviewQueue } from './review-queue.ts';
import { applyTodo, devTodo, isPending, reviewTodo } from './todos.ts';

/** What the console opens with. */
export async function adminOverview({
  dataRoot,
  environmentId,
}: Pick<Settings, 'dataRoot' | 'environmentId'>): Promise<AdminOverview> {
  // Has to come before listApplies, or an application that is closed here would still turn up
  // among the to-dos.
  await settleApplies(dataRoot);
  const apps = await listApps(dataRoot);
  const catalog = readCatalog(dataRoot);
  const devs = await listDevs(dataRoot);
  // None of these five needs the result of another, so they run side by side. The developer map is
  // built from the list above, which saves a second read.
  const [queue, people, applies, view, recentAudit] = await Promise.all([
    buildReviewQueue(dataRoot, apps, new Map(devs.map((dev) => [dev.id, dev]))),
    listUsers(dataRoot),
    listApplies(dataRoot),
    catalogView(dataRoot, apps, catalog),
    readAudit(dataRoot, { limit: 8 }),
  ]);
  // Built-in accounts don't count as users, neither in the total nor among the pending.
  const users = people.filter(({ builtin }) => !builtin);
  return {
    environmentId,
    version: VERSION,
    counts: {
      apps: apps.length,
      publishedApps: apps.filter(({ publishedVersion }) => publishedVersion).length,
      reviewVersions: queue.length,
      devs: devs.length,
      pendingDevs: devs.filter(isPending).length,
      users: users.length,
      pendingUsers: users.filter(isPending).length,
      downloads: apps.reduce((sum, app) => sum + downloadsOf(app), 0),
    },
    todos: todosOf(queue, devs.filter(isPending), applies.filter(isPending), people.filter(isPending)),
    recentReviews: recentReviews(apps),
    recentApps: apps.slice(0, 5).map((app) => ({
      appId: app.appId,
      name: app.name,
      type: app.type,
      typeLabel: typeLabelOf(app.type),
      publishedVersion: app.publishedVersion,
      updatedAt: app.updatedAt,
      category: resolveAppCatalog(app, catalog).category,
    })),
    recentAudit,
    featured: view.featured,
    announcement: view.announcement,
  };
}

/** Nobody has to decide about what has settled itself. */
async function settleApplies(dataRoot: string): Promise<void> {
  const { changed, approved, rejected } = await reconcileApplies(dataRoot);
  // An overview that closes nothing leaves no line in the log.
  if (changed === 0) return;
  const counts = `approved ${approved.length} / rejected ${rejected.length}`;
  console.log(`[market] 申请单自愈：概览触发结单 ${changed} 条（${counts}）`);
}

/**
 * Entries are grouped by kind and not sorted by time: reviews first, then developers, applications
 * and users, each group in the order it came in.
 */
function todosOf(queue: ReviewQueueRow[], devs: PublicDev[], applies: DevApply[], users: PublicUser[]): AdminTodo[] {
  // Encoding keeps an id with special characters from breaking the link: 'a&b' becomes 'a%26b'.
  const drawer = (view: 'devs' | 'users', id: string) => `#/${view}?drawer=${encodeURIComponent(id)}`;
  return [
    ...queue.map(reviewTodo),
    ...devs.map((dev) => devTodo(dev, drawer('devs', dev.id))),
    ...applies.map((apply) => ({ ...applyTodo(apply, drawer('devs', apply.devId)), devId: apply.devId })),
    ...users.map(
      ({ id, name, email, createdAt }): AdminTodo => ({
        kind: 'user_pending',
        id,
        title: `使用者 ${name || email} 待批准`,
        at: createdAt,
        href: drawer('users', id),
      }),
    ),
  ];
}

const SHOWN_ACTIONS = ['approve', 'reject', 'offline', 'submit'];

/** The latest steps of any version on its way. */
export function recentReviews(apps: AppSummary[]): RecentReview[] {
  // The cut to eight comes after the sort over all apps, so one busy app may fill the whole list.
  return apps
    .flatMap(({ appId, name, versions }) =>
      versions.flatMap(({ version, reviews }) =>
        reviews
          .filter(({ action }) => SHOWN_ACTIONS.includes(action))
          .map((review) => ({ appId, name, version, ...reviewStep(review) })),
      ),
    )
    .sort(newestFirst(({ at }) => at))
    .slice(0, 8);
}

/**
 * A check counts only when its ok is exactly true or false. Checks with true, false and undefined
 * give one passed and one failed, so the two sums can be less than the number of checks. A record
 * without checks gives 0 and 0.
 */
export function reviewStep({ action, at, by, comment, checks = [] }: ReviewRecord): ReviewStep {
  return {
    action,
    at,
    by: by || 'reviewer',
    comment: comment || '',
    checksPassed: checks.filter(({ ok }) => ok === true).length,
    checksFailed: checks.filter(({ ok }) => ok === false).length,
  };
}
