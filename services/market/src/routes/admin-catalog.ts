/*
 * Lets administrators read and edit the catalogue: categories, tags, featured apps, the
 * announcement and how a single app is presented. An edit is first turned into a change, which
 * mutateCatalog then applies. Edits of the catalogue as a whole go through save, which answers
 * with the new catalogue. Presenting one app writes its own audit entry and answers with that app
 * instead.
 */
import * as calls from '#contracts/market-admin';
import { type RouteSpec, serve } from '#server';
import { adminAppDetail, adminCtx } from '../admin/app-views.ts';
import { catalogView } from '../admin/catalog-view.ts';
import * as changes from '../apps/catalog/changes.ts';
import { existingApp } from '../apps/store/known-app.ts';
import { audit } from '../audit.ts';
import { mutateCatalog } from '../catalog.ts';
import type { Parts } from '../parts.ts';
import { listApps } from '../store.ts';

/** How the market shows its apps. A change here touches no package and needs no review. */
export function catalogRoutes({ settings: { dataRoot }, identities, delivery }: Parts): RouteSpec[] {
  const admin = { caller: identities.adminRequired };

  /** Saves a change, notes it and answers with the catalogue as it is now. */
  async function save(change: changes.CatalogChange, action: string, detail: Record<string, unknown>) {
    // The change is awaited before the audit entry, so one that fails leaves no entry behind. The
    // catalogue it returns is passed on to the view, so the answer shows the result of this very
    // change.
    const catalog = await mutateCatalog(dataRoot, change);
    audit(dataRoot, { action: `catalog.${action}`, target: 'catalog', detail });
    return catalogView(dataRoot, undefined, catalog);
  }

  return [
    serve(calls.adminCatalog, admin, () => catalogView(dataRoot)),
    serve(calls.createCategory, admin, ({ body }) => {
      // The id is settled before the change is applied, so that the audit entry can name it.
      const { id, change } = changes.createCategory(body);
      return save(change, 'category.create', { id });
    }),
    serve(calls.updateCategory, admin, ({ params: { id }, body }) =>
      save(changes.updateCategory(id, body), 'category.update', { id }),
    ),
    serve(calls.deleteCategory, admin, async ({ params: { id } }) =>
      save(changes.deleteCategory(id, dataRoot, await listApps(dataRoot)), 'category.delete', { id }),
    ),
    serve(calls.createTag, admin, ({ body }) => {
      const { id, color, change } = changes.createTag(body);
      return save(change, 'tag.create', { id, color });
    }),
    serve(calls.updateTag, admin, ({ params: { id }, body }) =>
      save(changes.updateTag(id, body), 'tag.update', { id }),
    ),
    serve(calls.deleteTag, admin, async ({ params: { id } }) =>
      save(changes.deleteTag(id, dataRoot, await listApps(dataRoot)), 'tag.delete', { id }),
    ),
    serve(calls.featureApps, { ...admin, statuses: { app_not_found: 400 } }, async ({ body }) => {
      // The ids come in the body, not in the path, so an unknown app answers 400 here, as a fault
      // of the request.
      const { appIds, change } = changes.featureApps(body, await listApps(dataRoot));
      return save(change, 'featured.update', { appIds });
    }),
    serve(calls.announce, admin, ({ body }) => {
      const { announcement, change } = changes.announce(body);
      const { enabled, text } = announcement;
      // The log gets the length of the text, not the text itself: 设备维护 is noted as 4.
      return save(change, 'announcement.update', { enabled, length: text.length });
    }),
    serve(calls.presentApp, admin, async ({ params: { appId }, body }) => {
      const app = await existingApp(dataRoot, appId);
      const { apps, featured } = await mutateCatalog(dataRoot, changes.placeApp(app, body));
      // The lookup counts on placeApp having left an entry for this app. Missing tags and a
      // missing changelog become an empty list and an empty text, so the log then notes a length
      // of 0.
      const { categoryId, tagIds = [], changelog = '' } = apps[appId]!;
      const shown = { categoryId, tags: tagIds, featured: featured.includes(appId), changelogLength: changelog.length };
      audit(dataRoot, { action: 'app.catalog.update', target: `app:${appId}`, detail: shown });
      // The context is built after the change is saved, so the detail can take it in.
      return { app: await adminAppDetail(dataRoot, app, await adminCtx(dataRoot), delivery) };
    }),
  ];
}
