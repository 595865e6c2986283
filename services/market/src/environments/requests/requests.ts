/*
 * Takes a request for an environment from pending to approved, rejected or cancelled, and from the
 * last two either back to pending or to abandoned. Cancel, resubmit, abandon and reject go through
 * `change`, which finds the request, lets a callback check and edit it, and adds a history step;
 * the audit entry follows once that has resolved. Create adds a new record to the same store.
 * Approval runs outside `change` and holds the id in `underWay` meanwhile, which makes cancel and
 * reject refuse.
 */
import { cutPoints, newId, Refusal, textOf } from '#common';
import { type EnvRequestStatus, type EnvRequestStep, envRequestHistory } from '#contracts/market-environments';
import { type AppOwnership, appOwnerInfo } from '../../apps/owners.ts';
import { unknownApp } from '../../apps/store/known-app.ts';
import { audit } from '../../audit.ts';
import type { EnvironmentClient } from '../../environment-service/client.ts';
import type { BackOfficeIdentities } from '../../people/back-office.ts';
import type { Asked, Identities } from '../../people/identities.ts';
import { type Approved, approveEnvRequest } from './approval.ts';
import { describeChanges, parseEnvRequestDraft } from './draft.ts';
import { changeEnvRequests, findEnvRequest, labelOf, roundOf, type StoredRequest, takeFrom } from './records.ts';
import { envRequestVisibleTo, type Requester, requesterOf } from './requester.ts';

type Body = Record<string, unknown>;

/** Developers ask for environments, and whoever looks after those decides. One request never becomes two of them. */
export interface EnvRequests {
  identity(asked: Asked): Promise<Requester | null>;
  create(who: Requester, body: Body): Promise<StoredRequest>;
  cancel(who: Requester, id: string): Promise<StoredRequest>;
  /** With whatever the requester has changed. */
  resubmit(who: Requester, id: string, body: Body): Promise<StoredRequest>;
  /** Closes it for good. */
  abandon(who: Requester, id: string, body: Body): Promise<StoredRequest>;
  reject(who: Requester, id: string, body: Body): Promise<StoredRequest>;
  approve(who: Requester, id: string): Promise<Approved>;
}

/** From these a request can be sent again or closed. */
const RETURNED: EnvRequestStatus[] = ['rejected', 'cancelled'];

interface Collaborators {
  identities: Identities;
  backOffice: BackOfficeIdentities;
  environments: EnvironmentClient;
}

export function createEnvRequests(
  dataRoot: string,
  { identities, backOffice, environments }: Collaborators,
): EnvRequests {
  /** Requests whose environment is being made, which may take minutes. */
  const underWay = new Set<string>();

  // A developer gets through just for an app of their own; other kinds of requester may name any
  // known app.
  async function appFor(who: Requester, appId: string): Promise<AppOwnership> {
    const app = await appOwnerInfo(dataRoot, appId);
    if (!app) throw unknownApp(appId);
    if (who.kind === 'dev' && app.ownerId !== who.devId)
      throw new Refusal('not_app_owner', '这不是你的应用，不能为它申请算力');
    return app;
  }

  /** Changes one request, if the caller may see it. What `edit` gives is noted in its history. */
  async function change(
    who: Requester,
    id: string,
    edit: (request: StoredRequest, now: string) => Promise<Step> | Step,
  ): Promise<{ request: StoredRequest; note: string }> {
    return changeEnvRequests(dataRoot, async (requests) => {
      // Filtering comes before the search, so a request hidden from the caller is looked up with
      // the same result as an id that doesn't exist.
      const request = takeFrom(
        requests.filter((one) => envRequestVisibleTo(one, who)),
        id,
      );
      const history = envRequestHistory(request);
      const now = new Date().toISOString();
      // `edit` changes the request in place, so the old history is read before it. If it throws,
      // no step is added.
      const { action, note = '' } = await edit(request, now);
      Object.assign(request, { updatedAt: now, history: [...history, { action, at: now, by: who.actor, note }] });
      // A copy, so that callers don't hold the stored record itself once the change is over.
      return { request: structuredClone(request), note };
    });
  }

  // The status tells of a decision that is stored, `underWay` of an approval still running in this
  // process. Without the second check a request could be cancelled or rejected while its
  // environment is being made.
  function requireUndecided({ id, status }: StoredRequest, reason: string, message: string): void {
    if (status !== 'pending') throw new Refusal(reason, message);
    if (underWay.has(id)) throw new Refusal('request_being_decided', '这张申请单正在处理中，请稍后刷新');
  }

  // Cancel and abandon use it too, so `decidedBy` may be whoever withdrew or closed the request.
  const decision = (who: Requester, now: string) => ({ decidedAt: now, decidedBy: who.actor });

  function noted(who: Requester, action: string, { id, appId }: StoredRequest, detail: Body): void {
    const all = { requestId: id, appId, ...detail };
    audit(dataRoot, { actor: who.actor, action: `env.request.${action}`, target: `env-request:${id}`, detail: all });
  }

  return {
    identity: requesterOf(dataRoot, identities, backOffice),

    async create(who, body) {
      const draft = parseEnvRequestDraft(body);
      const { appName, ownerId, ownerName, ownerEmail } = await appFor(who, draft.appId);
      const now = new Date().toISOString();
      // Name and owner come from the app and stand after the draft, so they win over anything of
      // the same name in it.
      const request: StoredRequest = {
        id: newId('envreq-', 6),
        ...draft,
        appName,
        ownerId,
        ownerName,
        ownerEmail,
        requestedBy: who.actor,
        requesterName: who.name,
        status: 'pending',
        attempt: 1,
        createdAt: now,
        updatedAt: now,
        ...NOTHING_DECIDED,
        previousRejectReason: null,
        closedReason: null,
        history: [{ action: 'create', at: now, by: who.actor, note: '' }],
      };
      await changeEnvRequests(dataRoot, (requests) => requests.push(request));
      const { envType, name } = draft;
      noted(who, 'create', request, { envType, name, ownerId: ownerId ?? '', result: 'pending' });
      return request;
    },

    async cancel(who, id) {
      const { request } = await change(who, id, (one, now) => {
        requireUndecided(one, 'not_pending', `申请${labelOf(one)}，不能撤回`);
        Object.assign(one, { status: 'cancelled', ...decision(who, now) });
        return { action: 'cancel' };
      });
      noted(who, 'cancel', request, { result: 'cancelled' });
      return request;
    },

    async resubmit(who, id, body) {
      const { request, note } = await change(who, id, async (one) => {
        if (!RETURNED.includes(one.status)) throw new Refusal('not_resubmittable', whyNotAgain(one));
        const draft = parseEnvRequestDraft(body);
        const { appName, ownerId, ownerName, ownerEmail } = await appFor(who, draft.appId);
        // Must come before the `Object.assign` below, which overwrites the old values.
        const changes = describeChanges(one, draft);
        // Keeps the latest rejection across rounds. After a rejection with reason A, resubmitting
        // moves A here and clears `rejectReason`; if that round is cancelled, the next one finds
        // `rejectReason` null and carries A on.
        const previousRejectReason = one.rejectReason || one.previousRejectReason;
        const owner = { appName, ownerId, ownerName, ownerEmail };
        // Sending round 1 again makes it attempt 2, with the last decision wiped.
        const round = { status: 'pending', attempt: roundOf(one) + 1, ...NOTHING_DECIDED, previousRejectReason };
        Object.assign(one, draft, owner, round);
        return { action: 'resubmit', note: changes };
      });
      const { envType, name, attempt } = request;
      noted(who, 'resubmit', request, { envType, name, attempt, changes: note, result: 'pending' });
      return request;
    },

    async abandon(who, id, body) {
      const { request, note } = await change(who, id, (one, now) => {
        if (!RETURNED.includes(one.status)) {
          const message = `申请是${labelOf(one)}状态，不能废弃；待审批的请用撤回`;
          throw new Refusal('not_abandonable', message);
        }
        // `note` is read when `reason` gives no text. Without either, `closedReason` becomes null
        // and the history note stays empty.
        const why = cutPoints(textOf(body.reason) || textOf(body.note), 200);
        Object.assign(one, { status: 'abandoned', closedReason: why || null, ...decision(who, now) });
        return { action: 'abandon', note: why };
      });
      noted(who, 'abandon', request, { note, result: 'abandoned' });
      return request;
    },

    async reject(who, id, body) {
      const { request, note } = await change(who, id, (one, now) => {
        requireUndecided(one, 'already_decided', alreadyDecided(one));
        const why = textOf(body.reason) || textOf(body.comment);
        // Spreading counts code points, so an emoji of two UTF-16 units counts once. “太大” has 2
        // and is refused, “内存太大” has 4 and passes.
        if ([...why].length < SHORTEST_REASON)
          throw new Refusal('reason_required', '驳回必须填写理由（至少 4 个字），申请人会看到');
        const rejectReason = cutPoints(why, 200);
        Object.assign(one, { status: 'rejected', rejectReason, attempt: roundOf(one), ...decision(who, now) });
        return { action: 'reject', note: rejectReason };
      });
      noted(who, 'reject', request, { reason: note, result: 'rejected' });
      return request;
    },

    async approve(who, id) {
      // No `await` stands between this lookup and `underWay.add`, so of two approvals of one id in
      // this process the second finds the mark of the first. An `await` in between could let both
      // through.
      const request = findEnvRequest(dataRoot, id);
      requireUndecided(request, 'already_decided', alreadyDecided(request));
      underWay.add(id);
      try {
        return await approveEnvRequest(dataRoot, environments, request, who.actor);
      } finally {
        // Runs after a failure as well, or the id would stay locked until the process restarts.
        underWay.delete(id);
      }
    },
  };
}

type Step = Pick<EnvRequestStep, 'action'> & { note?: string };

const SHORTEST_REASON = 4;
/**
 * `previousRejectReason` is left out, since it has to outlive a round.
 */
const NOTHING_DECIDED = { decidedAt: null, decidedBy: null, rejectReason: null, envId: null, lastError: null };

const alreadyDecided = (request: StoredRequest) => `该申请${labelOf(request)}，不能重复审批`;

/**
 * Reached when the status isn't in `RETURNED`.
 */
function whyNotAgain(request: StoredRequest): string {
  if (request.status === 'approved') return '已通过并创建了环境，不能改单；需要调整请新建一张申请';
  return `申请${labelOf(request)}，不能修改重提；如需算力请新建申请`;
}
