/*
 * Lets administrators list developers, set their quota and status, and settle applications for
 * more apps, and lets a developer file such an application. The work is done in devs; the handlers
 * here choose the caller check, then write the log and the journal from what devs returns.
 * Applications and quota hang together: raising a quota can close applications, and listing
 * applications first brings them up to date.
 */
import { asRecord, Refusal, textOf } from '#common';
import * as calls from '#contracts/market-people';
import { answer, type RouteSpec, route, serve } from '#server';
import { appsByOwner } from '../../apps/owners.ts';
import { audit } from '../../audit.ts';
import * as devs from '../../devs.ts';
import type { Parts } from '../../parts.ts';
import type { Asked } from '../../people/identities.ts';

/** What administrators do with the profiles under which people publish, and developers' wishes for more apps. */
export function developerAdminRoutes({ settings: { dataRoot }, identities }: Parts): RouteSpec[] {
  const admin = { caller: identities.requireToken };
  // The target is the developer's profile even when an application is being settled; the
  // application's own id goes into the detail as applyId.
  const note = (action: string, devId: string, detail: Record<string, unknown>) =>
    audit(dataRoot, { action, target: `dev:${devId}`, detail });

  // Resolves to the developer's profile, which becomes the handler's caller. An administrator is
  // refused here as well, because an application has to belong to a profile.
  async function developer(asked: Asked) {
    const publisher = await identities.whoami(asked);
    if (publisher?.actor !== 'dev') throw new Refusal('unauthorized', '需要开发者登录（/market/dev/）');
    return publisher.dev;
  }

  return [
    serve(calls.listDevelopers, admin, async ({ query: { status } }) => {
      // The owners are worked out once for the whole list, so the loop below needs no lookup in
      // the store for each developer. A developer without apps isn't in the map and gets an empty
      // list with used at 0.
      const owned = await appsByOwner(dataRoot);
      const profiles = (await devs.listDevs(dataRoot, { status })).map((dev) => {
        const apps = owned.get(dev.id) ?? [];
        return { ...dev, used: apps.length, apps };
      });
      return { count: profiles.length, devs: profiles };
    }),
    serve(calls.setQuota, admin, async ({ params: { id: devId }, body }) => {
      // closed names the applications that the new quota has settled along the way. They get a
      // journal entry of their own besides the one for the quota, and none if the list is empty.
      const { dev, closed } = await devs.setQuota(dataRoot, devId, body ?? {});
      const { quota, envId } = dev;
      console.log(`[market] 额度调整 ${devId} → ${quota}（env=${envId || '-'}）`);
      note('dev.quota', devId, { quota, envId });
      if (closed.length > 0) {
        console.log(`[market] 额度调整后自动结单 ${devId}: ${closed.join(', ')}`);
        note('dev.apply.auto_close', devId, { applyIds: closed, quota, reason: '额度已覆盖申请' });
      }
      return { dev, closedApplies: closed };
    }),
    serve(calls.setDeveloperStatus, { caller: identities.adminRequired }, async ({ params: { id: devId }, body }) => {
      const { dev } = await devs.setStatus(dataRoot, devId, body ?? {});
      note('dev.status', devId, { status: dev.status });
      console.log(`[market] 开发者 ${devId} → ${dev.status}`);
      return { dev };
    }),
    serve(calls.listApplies, admin, async () => {
      // Must come before the list is read, or the answer would still show applications as they
      // were before this call settled them. So a plain listing can write, and reconciled tells how
      // many were changed.
      const { changed } = await devs.reconcileApplies(dataRoot);
      if (changed > 0) console.log(`[market] 申请单自愈：由列表触发结单 ${changed} 条`);
      return { applies: await devs.listApplies(dataRoot), reconciled: changed };
    }),
    serve(calls.decideApply, admin, async ({ params: { id }, body }) => {
      const { apply } = await devs.decideApply(dataRoot, id, body ?? {});
      const { status, devId, grantedQuota: quota } = apply;
      console.log(`[market] 申请 ${id} → ${status}`);
      // The action follows the status that devs stored, not the decision sent in the body.
      // Whatever isn't approved is entered as a rejection.
      note(status === 'approved' ? 'dev.apply.approve' : 'dev.apply.reject', devId, { applyId: id, quota });
      return { apply };
    }),
    route('POST', '/market/api/v1/dev-applies/:id/close', admin, async ({ params: { id = '' }, body }) => {
      const { decision, comment } = asRecord(body);
      const closed = await devs.closeApply(dataRoot, id, { decision: textOf(decision), comment });
      // Closing an application that needs no change is answered like the rest but leaves no trace
      // in log or journal, so the call can be repeated.
      if (closed.changed) {
        const { status, devId, grantedQuota: quota } = closed.apply;
        console.log(`[market] 申请 ${id} → ${status}（人工兜底结单）`);
        // The journal takes at most the first 200 characters, so a comment of 500 loses 300 there.
        // closeApply was given the whole comment.
        const said = textOf(comment).slice(0, 200);
        note('dev.apply.close', devId, { applyId: id, decision: textOf(decision), status, quota, comment: said });
      }
      return closed;
    }),
    serve(calls.applyForApps, { caller: developer }, async ({ body, caller }) => {
      // The id comes from the caller's profile and not from the body, so a developer can apply for
      // nobody else.
      const { apply } = await devs.createApply(dataRoot, caller.id, body ?? {});
      console.log(`[market] 开发者申请 ${caller.email} want=${apply.wantApps}`);
      return answer({ status: 201, data: { apply } });
    }),
  ];
}
