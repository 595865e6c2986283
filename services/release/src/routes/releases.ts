import { Refusal } from '#common';
import { answer, type RouteSpec, route } from '#server';
import { publicView, updateChecks } from '../offer/updates.ts';
import type { Parts } from '../parts.ts';
import { currentRelease, listReleases, readRelease, USUAL_PLATFORM } from '../store.ts';

/** What anybody may know of the published releases. */
export function releaseRoutes({ settings }: Parts): RouteSpec[] {
  const { data, environmentId } = settings;
  const check = updateChecks(data);
  return [
    route('GET', '/release/api/v1/check', {}, ({ query }) =>
      check(query.platform || USUAL_PLATFORM, query.current || '0.0.0'),
    ),
    route('GET', '/release/api/v1/releases', {}, async () => {
      const published = (await listReleases(data)).filter(({ status }) => status === 'published');
      return { environmentId, generatedAt: new Date().toISOString(), releases: published.map(publicView) };
    }),
    route('GET', '/release/api/v1/releases/:version', {}, async ({ params }) => {
      const release = await readRelease(data, params.version!);
      if (release?.status !== 'published') throw new Refusal('not_found', '该版本未发布');
      return publicView(release);
    }),
    route('GET', '/release/api/v1/latest', {}, async ({ query }) => {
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
