/*
 * Connects the market with the runner of a CI server. The runner downloads a version's package,
 * asks for a scan and posts its result, and on these three routes its token is checked and the
 * version loaded before the handler runs. That loaded version then arrives as the handler's
 * caller. The list of pending versions is meant for people and asks for an administrator instead.
 */
import { Refusal } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import { answer, type RouteContext, type RouteSpec, route, sendFile } from '#server';
import { pendingVersions, recordResult } from '../../apps/pipeline/results.ts';
import { pipeAuthorized } from '../../apps/pipeline/runner.ts';
import { scanVersion } from '../../apps/pipeline/scan.ts';
import { replyHeaders } from '../../entrance.ts';
import type { Parts } from '../../parts.ts';
import { readMeta, storedArtifactPath } from '../../store.ts';

/** What the CI server's runner fetches, has scanned and reports, and what administrators see of it. */
export function pipelineRoutes({ settings, identities }: Parts): RouteSpec[] {
  const { dataRoot, corsOrigin } = settings;
  const path = '/market/api/v1/pipeline';

  /** The version that the runner asks about. */
  async function caller({ req, params: { appId = '', version = '' } }: RouteContext): Promise<VersionMeta> {
    // The token comes before the lookup, so somebody without it can't find out from the answers
    // which versions exist.
    if (!pipeAuthorized(req, settings)) throw new Refusal('unauthorized', '缺少或错误的 X-Pipeline-Token');
    const meta = await readMeta(dataRoot, appId, version);
    if (!meta) throw new Refusal('not_found', `${appId}@${version} 不存在`);
    return meta;
  }

  return [
    route('GET', `${path}/pending`, {}, async (ctx) => {
      // The runner's token doesn't count here; this route has no caller of its own and checks for
      // an administrator itself.
      if (!identities.isAdmin(ctx)) throw new Refusal('unauthorized', '需要管理员');
      const rows = await pendingVersions(dataRoot);
      return { count: rows.length, rows };
    }),
    route('GET', `${path}/artifacts/:appId/:version`, { caller, raw: true }, async ({ req, res, caller: meta }) => {
      // sendFile writes the response itself, hence the raw route. The recorded hash goes along, so
      // that the runner can compare it with the bytes it received.
      const sent = await sendFile(req, res, storedArtifactPath(dataRoot, meta), {
        ...replyHeaders(corsOrigin),
        'content-type': 'application/octet-stream',
        'x-artifact-sha256': meta.sha256,
      });
      if (!sent) throw new Refusal('not_found', '制品文件不存在');
    }),
    route('POST', `${path}/scan/:appId/:version`, { caller, body: 'none' }, async ({ caller: meta }) => {
      const report = await scanVersion(dataRoot, meta);
      // A scan that isn't ok answers 502 but still carries the full report, so the runner should
      // read the body in both cases.
      return answer({ status: report.ok ? 200 : 502, body: report });
    }),
    route('POST', `${path}/:appId/:version/result`, { caller }, async ({ caller: meta, body }) => {
      // Id and version are taken from the stored version, not from the request's path.
      const { appId, version } = meta;
      return { appId, version, pipeline: await recordResult(dataRoot, meta, body) };
    }),
  ];
}
