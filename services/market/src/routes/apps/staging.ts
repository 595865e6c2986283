/*
 * Shows reviewers the review environment of an app and lets them have it built anew. Both calls
 * check the app id, then the identity, then that the app is known. A rebuild picks the version
 * under review, starts the preparation, notes the outcome and answers with the same kind of view
 * as the read.
 */
import { Refusal } from '#common';
import * as calls from '#contracts/market-apps';
import { type RouteContext, type RouteSpec, serve } from '#server';
import { latestReviewEnvOf, reviewEnvView } from '../../apps/staging/view.ts';
import { knownApp } from '../../apps/store/known-app.ts';
import { reviewerOnly } from '../../apps/submissions/reviewer.ts';
import { audit } from '../../audit.ts';
import type { Parts } from '../../parts.ts';
import { isValidAppId } from '../../store.ts';
import { otherMethods } from '../other-methods.ts';

/** Where reviewers try a version out before they decide. */
export function stagingRoutes(parts: Parts): RouteSpec[] {
  const { settings, identities, staging } = parts;
  const { dataRoot } = settings;
  const admitted = reviewerOnly(identities);

  async function reviewer(ctx: RouteContext) {
    // Runs ahead of the identity check, so a malformed id is answered with bad_request whoever is
    // asking.
    if (!isValidAppId(ctx.params.appId)) throw new Refusal('bad_request', 'appId 不合法');
    return admitted(ctx);
  }

  return [
    serve(calls.reviewEnv, { caller: reviewer }, async ({ params: { appId } }) => {
      const app = await knownApp(dataRoot, appId);
      return reviewEnvView(parts, appId, await latestReviewEnvOf(dataRoot, app));
    }),
    serve(calls.rebuildReviewEnv, { caller: reviewer }, async ({ params: { appId }, caller }) => {
      const { versions } = await knownApp(dataRoot, appId);
      // find takes the first version with this status in the stored order. If there is none, the
      // rebuild is refused before anything is started.
      const waiting = versions.find(({ status }) => status === 'review');
      if (!waiting) throw new Refusal('no_review_version', '当前没有送审中的版本，无法重建审核环境');
      const { version } = waiting;
      // force is what sets a rebuild apart: it asks for a preparation even if there already is an
      // environment.
      const made = await staging.startReviewEnvPreparation(appId, version, { force: true });
      // made can be empty. The log then notes ok as false with an empty envId and error, rather
      // than the request failing here.
      const { envId = '', ok = false, error = '' } = made ?? {};
      const detail = { actorRole: caller.role, envId, ok, error };
      // The entry is written for failed preparations too, with their error, as long as the call
      // returned and didn't throw.
      audit(dataRoot, {
        actor: caller.actor,
        action: 'app.review_env.rebuild',
        target: `app:${appId}@${version}`,
        detail,
      });
      // The view is built from what this preparation returned, so it isn't looked up again as the
      // read above does.
      return reviewEnvView(parts, appId, made);
    }),
    ...otherMethods(calls.reviewEnv.path, calls.rebuildReviewEnv.path),
  ];
}
