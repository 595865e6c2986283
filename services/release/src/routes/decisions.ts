/*
 * Turns the administrators' requests into steps on the ledger. Each route takes the version from
 * the path, reads the loosely typed body with textOf and asRecord, lets a function from the steps
 * folder do the work and answers with the result. Approval, withdrawal, return and supersession
 * then tell the website; submission, rejection and removal do not.
 */
import { asRecord, Refusal, textOf } from '#common';
import type { Call, Unchecked } from '#contracts/call';
import * as calls from '#contracts/releases';
import { type RouteOptions, type RouteSpec, serve } from '#server';
import type { Parts } from '../parts.ts';
import { existing } from '../steps/checks.ts';
import { approveRelease, rejectRelease, submitRelease } from '../steps/review.ts';
import { removeBuild, republishRelease, supersedeRelease, takeOffline } from '../steps/withdrawal.ts';
import { adminView } from './ledger.ts';

/** What moves a build along its road, and back. */
export function decisionRoutes({ settings, access, tellSite }: Parts): RouteSpec[] {
  const { data } = settings;
  // Binds a call to its action and demands an administrator. more is spread last, so a route could
  // replace even the caller. The cast checks nothing: fields of the body may have any type or be
  // absent.
  const step = <Sent, Given>(
    call: Call<Sent, Given>,
    act: (version: string, body: Unchecked<Sent>) => Promise<Given>,
    more?: RouteOptions,
  ) =>
    serve(call, { caller: access.admin, ...more }, ({ params, body }) =>
      act(params.version, asRecord(body) as Unchecked<Sent>),
    );
  // An empty reason is passed on as it is, for the step to refuse, while a missing actor becomes
  // 'unknown'.
  const withdrawalIn = ({ reason, actor }: { reason?: unknown; actor?: unknown }) => ({
    reason: textOf(reason),
    actor: textOf(actor) || 'unknown',
  });

  return [
    step(calls.submitRelease, async (version, { actor }) => {
      const release = await submitRelease(data, version, textOf(actor) || 'unknown');
      return { ok: true, release: adminView(release) };
    }),
    step(
      calls.reviewRelease,
      async (version, { decision, reviewer, comment, gates }) => {
        const verdict = { reviewer: textOf(reviewer), comment: textOf(comment), gates: asRecord(gates) };
        if (decision === 'reject') {
          return { ok: true, release: adminView(await rejectRelease(data, version, verdict)) };
        }
        if (decision !== 'approve') {
          // Throws for a version that does not exist, so that this is reported before the bad
          // decision.
          await existing(data, version);
          throw new Refusal('bad_decision', 'decision 必须是 approve 或 reject');
        }
        const release = await approveRelease(data, version, verdict);
        // Reached only when the approval went through: a refusal throws in the line above, and the
        // website hears nothing. The other steps keep the same order.
        tellSite('publish');
        return { ok: true, release: adminView(release) };
      },
      // What was left out of the request is its own fault; with a list of objections it is the ledger that says no.
      { statuses: { reviewer_required: 400 } },
    ),
    step(calls.takeReleaseOffline, async (version, body) => {
      const { release, current } = await takeOffline(data, version, withdrawalIn(body));
      tellSite('offline');
      return { ok: true, release: adminView(release), current };
    }),
    step(calls.republishRelease, async (version, { actor, reviewer }) => {
      // No 'unknown' here, unlike elsewhere: the name may come from actor or reviewer, and an
      // empty one goes to the step, which refuses it.
      const release = await republishRelease(data, version, textOf(actor) || textOf(reviewer));
      tellSite('republish');
      return { ok: true, release: adminView(release) };
    }),
    step(calls.supersedeRelease, async (version, body) => {
      const { archivedAt, current } = await supersedeRelease(data, version, withdrawalIn(body));
      tellSite('supersede');
      return { ok: true, superseded: version, archivedAt, current };
    }),
    serve(calls.removeBuild, { caller: access.admin }, async ({ req, params, query }) => {
      // The query goes before the header. Because of ??, an empty actor in the query does not fall
      // back to the header but becomes 'unknown'.
      const version = params.version;
      // A header carries no Chinese name, and the market's door passes none on.
      await removeBuild(data, version, textOf(query.actor ?? req.headers['x-release-actor']) || 'unknown');
      return { ok: true, version };
    }),
  ];
}
