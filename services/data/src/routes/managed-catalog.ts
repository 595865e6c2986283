/*
 * Keeps the managed catalogue and shows it to apps and clients. An administrator's change runs in
 * the catalogue module first, and its result then passes through `record`, which writes the audit
 * entry and gives the changed entry back as the answer. Reading depends on who asks:
 * administrators list entries of any status, while others get published ones.
 */
import { asRecord } from '#common';
import type { CatalogEntry } from '#contracts/data-service';
import * as calls from '#contracts/data-service';
import { answer, type RouteSpec, serve } from '#server';
import * as catalog from '../catalog/managed.ts';
import type { Parts } from '../parts.ts';

/** The published catalogue. Its upkeep belongs to administrators, and each change is in the audit log. */
export function managedCatalogRoutes({ gates, audit }: Parts): RouteSpec[] {
  const admin = { caller: gates.requireAdmin };

  // The change is made while the arguments are worked out, so one that throws is never recorded as
  // a success. `reason` is filled only when the status moved, as in `draft -> published`; a new
  // entry has no `before` and gets null.
  function record(action: string, { before, entry }: { before?: CatalogEntry; entry: CatalogEntry }, actor: string) {
    audit.append({
      capabilityId: `catalog:${action}`,
      capabilityTitle: `目录${action}`,
      actor,
      outcome: 'success',
      reason: before && before.status !== entry.status ? `${before.status} -> ${entry.status}` : null,
      params: { keys: ['entryId', 'system'], codes: [entry.id, entry.system] },
    });
    return entry;
  }

  return [
    serve(calls.catalogEntries, {}, async (ctx) => {
      const { status, system, q, includeArchived } = ctx.query;
      // Administrators are looked for first, as they need no app key. The others must pass
      // `actorOf` below, which is awaited only for its refusal.
      if (gates.adminOf(ctx)) {
        return catalog.list({ status, system, q, includeArchived: includeArchived === '1' });
      }
      await gates.actorOf(ctx);
      const { entries: all, stats } = catalog.list({ status, system, q });
      // Drafts are dropped here, after the listing. `count` covers what is left, whereas `stats`
      // is passed on as `list` gave it.
      const entries = all.filter((entry) => entry.status === 'published');
      return { count: entries.length, entries, stats };
    }),
    serve(calls.createEntry, admin, ({ body, caller: { actor } }) => {
      // The creation gives a bare entry, so it is wrapped below to fit `record`; the other changes
      // already return an object with `entry` in it.
      const entry = catalog.create(asRecord(body), { actor });
      return answer({ status: 201, data: record('create', { entry }, actor) });
    }),
    serve(calls.updateEntry, admin, ({ params, body, caller: { actor } }) =>
      record('update', catalog.update(params.id, asRecord(body), { actor }), actor),
    ),
    serve(calls.publishEntry, admin, ({ params, caller: { actor } }) =>
      record('publish', catalog.publish(params.id, { actor }), actor),
    ),
    serve(calls.unpublishEntry, admin, ({ params, caller: { actor } }) =>
      record('unpublish', catalog.unpublish(params.id, { actor }), actor),
    ),
    serve(calls.archiveEntry, admin, ({ params, caller: { actor } }) => {
      // `record` returns the entry after the change, so the `status` answered is the new one.
      const { id, status } = record('archive', catalog.archive(params.id, { actor }), actor);
      return { id, status };
    }),
    serve(calls.publishedEntries, {}, ({ query: { system, q } }) => {
      const entries = catalog.published({ system, q });
      return { count: entries.length, entries, definition: '仅已发布（draft 不进客户端）' };
    }),
  ];
}
