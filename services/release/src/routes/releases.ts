/*
 * Answers anonymous questions about releases: whether an update is there, what is published, which
 * release is current for a platform, and the digest of a version as plain text. Each handler reads
 * the ledger through the store, and publicView shapes the releases that go out in lists and single
 * answers. Queries without a platform mean the usual one.
 */
import { Refusal } from '#common';
import * as calls from '#contracts/releases';
import { answer, type RouteSpec, route, serve } from '#server';
import { publicView, updateChecks } from '../offer/updates.ts';
import type { Parts } from '../parts.ts';
import { currentRelease, listReleases, readRelease, USUAL_PLATFORM } from '../store.ts';

/** What anybody may know of the published releases. */
export function releaseRoutes({ settings }: Parts): RouteSpec[] {
  const { data, environmentId } = settings;
  // Made once when the routes are built, so all update requests go through the same checker.
  const check = updateChecks(data);
  return [
    serve(calls.checkForUpdate, {}, ({ query }) => check(query.platform || USUAL_PLATFORM, query.current || '0.0.0')),
    serve(calls.publishedReleases, {}, async () => {
      const published = (await listReleases(data)).filter(({ status }) => status === 'published');
      return { environmentId, generatedAt: new Date().toISOString(), releases: published.map(publicView) };
    }),
    serve(calls.publishedRelease, {}, async ({ params }) => {
      const release = await readRelease(data, params.version);
      // A version that doesn't exist and one that isn't published get the same answer, so the
      // reply doesn't reveal that a candidate exists.
      if (release?.status !== 'published') throw new Refusal('not_found', '该版本未发布');
      return publicView(release);
    }),
    serve(calls.latestRelease, {}, async ({ query }) => {
      const release = await currentRelease(data, query.platform || USUAL_PLATFORM);
      if (!release) throw new Refusal('no_release', '还没有发布版');
      return publicView(release);
    }),
    route('GET', '/release/sha256/:version', {}, async ({ params }) => {
      const release = await readRelease(data, params.version!);
      if (!release) throw new Refusal('not_found', '版本不存在');
      return answer({
        body: `${release.sha256}\n`,
        headers: { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' },
      });
    }),
  ];
}
