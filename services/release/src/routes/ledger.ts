/*
 * Shows administrators the releases, a single release and the audit trail, unaltered by these
 * routes, which only read. adminView adds the list of gates to a release and is also used by the
 * intake routes, so both answer in the same shape.
 */
import { countWithin, numberOf, Refusal } from '#common';
import type { ClientRelease, ReleaseAdminView } from '#contracts/releases';
import * as calls from '#contracts/releases';
import { type RouteSpec, serve } from '#server';
import type { Parts } from '../parts.ts';
import { GATES } from '../state.ts';
import { listReleases, readAudit, readRelease } from '../store.ts';

export function adminView(release: ClientRelease): ReleaseAdminView {
  return { ...release, gates: GATES };
}

/** What the ledger says, for those who keep it. */
export function ledgerRoutes({ settings, access }: Parts): RouteSpec[] {
  const { data, environmentId } = settings;
  const caller = access.admin;
  return [
    serve(calls.listReleases, { caller }, async ({ query }) => {
      // Without a status in the query every release is wanted; otherwise the status has to match
      // exactly, and an unknown one gives an empty list.
      const wanted = ({ status }: ClientRelease) => !query.status || status === query.status;
      const releases = (await listReleases(data)).filter(wanted).map(adminView);
      return { environmentId, releases, gates: GATES };
    }),
    serve(calls.showRelease, { caller }, async ({ params }) => {
      const release = await readRelease(data, params.version);
      if (!release) throw new Refusal('not_found', '版本不存在');
      return adminView(release);
    }),
    serve(calls.releaseAudit, { caller }, async ({ query }) => {
      // A limit of zero or below gives 200 entries; only a positive one is handed to countWithin.
      const limit = numberOf(query.limit) > 0 ? countWithin(query.limit, 200, 1000) : 200;
      return { items: await readAudit(data, limit) };
    }),
  ];
}
