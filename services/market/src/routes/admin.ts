/*
 * Serves the pages on which administrators see the overview, the apps and the audit log, and on
 * which the review queue is worked through. Handlers hand the data root or the settings to a
 * builder and send lists together with their count. The queue admits reviewers as well; the other
 * calls ask for an administrator.
 */
import { Refusal } from '#common';
import * as calls from '#contracts/market-admin';
import { type RouteSpec, serve } from '#server';
import { adminApps } from '../admin/app-list.ts';
import { adminAppDetail, adminCtx } from '../admin/app-views.ts';
import { adminOverview } from '../admin/overview.ts';
import { buildReviewQueue } from '../admin/review-queue.ts';
import { devIndex } from '../apps/owners.ts';
import { existingApp } from '../apps/store/known-app.ts';
import { readAudit } from '../audit.ts';
import type { Parts } from '../parts.ts';
import { listApps } from '../store.ts';

/** What administrators and reviewers look at. Nothing here changes anything. */
export function adminRoutes({ settings, identities, delivery }: Parts): RouteSpec[] {
  const { dataRoot } = settings;
  const admin = { caller: identities.adminRequired };
  const reviewer = {
    async caller(ctx: Parameters<typeof identities.reviewerIdentity>[0]) {
      // This check returns nothing, so the queue's handler learns that somebody may look, but not
      // who it is.
      if (!(await identities.reviewerIdentity(ctx))) throw new Refusal('review_required', '需要审核员或管理员身份');
    },
  };
  return [
    serve(calls.adminOverview, admin, () => adminOverview(settings)),
    serve(calls.adminApps, admin, async ({ query }) => {
      const apps = await adminApps(dataRoot, query);
      return { count: apps.length, apps };
    }),
    serve(calls.adminApp, admin, async ({ params: { appId } }) => {
      // The app is looked up first; the context for its detail is built once that has succeeded.
      const app = await existingApp(dataRoot, appId);
      return { app: await adminAppDetail(dataRoot, app, await adminCtx(dataRoot), delivery) };
    }),
    serve(calls.reviewQueue, reviewer, async () => {
      const rows = await buildReviewQueue(dataRoot, await listApps(dataRoot), await devIndex(dataRoot));
      return { count: rows.length, rows };
    }),
    serve(calls.readAudit, admin, async ({ query: { limit, action, target, actor } }) => {
      const rows = await readAudit(dataRoot, { limit, action, target, actor });
      // count is the number of rows in this answer, as readAudit returned them for the limit and
      // filters, and not a total for the log.
      return { count: rows.length, rows };
    }),
  ];
}
