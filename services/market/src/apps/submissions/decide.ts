/*
 * Carries out a reviewer's decision. decideVersion checks the request and the record, has the
 * version signed if needed, runs the gates and applies the acknowledgements before it moves the
 * version to published or back to dev. The gates run outside the serialized write, so the record
 * is checked once before them and again inside the move. The audit entry, the steps after an
 * approval and the end of the review environment follow the move, and a dry run stops before all
 * of it.
 */
import { Refusal, textOf } from '#common';
import type { GateCheck, ReviewRecord, VersionMeta } from '#contracts/market-apps';
import type { DeployResult } from '#contracts/market-releases';
import { audit } from '../../audit.ts';
import type { ReviewerIdentity } from '../../people/identities.ts';
import { type GateSummary, runGates, summarize } from '../../review.ts';
import type { Settings } from '../../settings.ts';
import { readMeta, storedArtifactPath } from '../../store.ts';
import type { Following } from '../listings/reconcile.ts';
import { afterApproval } from '../release/approval.ts';
import type { Deployment } from '../release/deployment.ts';
import type { DataKeyChecks } from '../review/data-keys.ts';
import { signIfNeeded } from '../signing/co-signing.ts';
import type { Signing } from '../signing/signing.ts';
import { withoutEnvironment } from '../staging/owed.ts';
import type { Staging } from '../staging/staging.ts';
import { type Acknowledgements, applyAcks, parseAck } from './acknowledgements.ts';
import { moveVersion, statusOf } from './move.ts';

/**
 * `following` is not used here by name: signIfNeeded and afterApproval receive the whole object.
 */
interface Needed {
  settings: Settings;
  signing: Signing;
  keyChecks: DataKeyChecks;
  deployment: Deployment;
  following: Following;
  staging: Staging;
}

/**
 * The fields are unknown because nothing has checked them yet: readRequest and parseAck do that,
 * and the two switches are compared with exact booleans.
 */
interface ReviewRequest {
  appId?: unknown;
  version?: unknown;
  decision?: unknown;
  comment?: unknown;
  /** Only an exact false leaves an app's own back end alone. */
  probe?: unknown;
  /** Only an exact true lets everything be as it is. */
  dryRun?: unknown;
  ack?: unknown;
}

interface Evidence {
  checks: GateCheck[];
  summary: GateSummary;
  acknowledgements: Acknowledgements;
}

interface Decided extends Evidence {
  meta: VersionMeta;
  dryRun: boolean;
  deploy?: DeployResult;
}

/** Publishes a version under review, or sends it back; the gates have their say before a person's approval counts. */
export async function decideVersion(parts: Needed, reviewer: ReviewerIdentity, asked: ReviewRequest): Promise<Decided> {
  const { dataRoot } = parts.settings;
  const { appId, version, approves, comment } = readRequest(asked);
  const submitted = await readMeta(dataRoot, appId, version);
  if (!submitted) throw new Refusal('not_found', `${appId}@${version} 不存在`);
  requireInReview(submitted);
  // Parsed for a rejection too, so a malformed `ack` is refused either way, and before anything is
  // signed.
  const reasons = parseAck(asked.ack);
  // Signing comes before the gates, so that they judge the record as signed. This holds for the
  // dry run of an approval as well. A rejection signs nothing.
  const meta = approves ? ((await signIfNeeded(parts, appId, version)).meta ?? submitted) : submitted;
  const found = await allChecks(parts, meta, asked.probe !== false);
  // A rejection passes no reasons on, so its history entry has no acknowledgements even if the
  // request gave some.
  const { checks, acknowledgements } = applyAcks(found, approves ? reasons : new Map(), reviewer.actor);
  const evidence = { checks, acknowledgements, summary: summarize(checks) };
  // Comes before requirePassed: a dry run reports gates that failed as its result and not as a
  // refusal.
  if (asked.dryRun === true) return { ...evidence, meta, dryRun: true };
  if (approves) requirePassed(evidence);

  const record = recordOf(reviewer, approves ? 'approve' : 'reject', comment, evidence);
  // The callback gets the record as it is within the serialized write. If it throws, moveVersion
  // never reaches its update, and neither the status nor the history changes.
  const decided = await moveVersion(dataRoot, meta, approves ? 'published' : 'dev', record, (current) => {
    requireInReview(current); // the gates took their time, and somebody else may have decided
    requireSame(current, meta);
    // An approval takes the time of its history entry, so both agree. A rejection keeps an earlier
    // publishing date if there is one.
    return { publishedAt: approves ? record.at : (current.publishedAt ?? null), ...withoutEnvironment(current) };
  });
  console.log(`[market] ${approves ? '发布' : '驳回'} ${appId}@${version} → ${decided.status}`);
  note(dataRoot, decided, record, evidence);
  const deploy = approves ? await afterApproval(parts, decided) : { skipped: true, reason: 'not_approved' };
  // Not awaited: the reviewer gets the answer without waiting for the environment to be taken
  // down.
  void parts.staging.cleanupReviewEnv(appId, version);
  return { ...evidence, meta: decided, dryRun: false, deploy };
}

function recordOf(
  { actor, role }: ReviewerIdentity,
  action: 'approve' | 'reject',
  comment: string,
  { checks, acknowledgements }: Evidence,
): ReviewRecord {
  // With nothing acknowledged the key is left out altogether, not stored as an empty list.
  const given = acknowledgements.length > 0 ? { acknowledgements } : {};
  return { at: new Date().toISOString(), by: actor, actorRole: role, action, comment, checks, ...given };
}

function readRequest({ appId, version, decision, comment }: ReviewRequest) {
  const asked = { appId: textOf(appId), version: textOf(version), comment: textOf(comment) };
  if (!asked.appId || !asked.version) throw new Refusal('bad_request', 'appId 与 version 必填');
  if (decision !== 'approve' && decision !== 'reject')
    throw new Refusal('bad_request', 'decision 只能是 approve | reject');
  if (decision === 'reject' && !asked.comment)
    throw new Refusal('comment_required', '驳回必须写意见（comment），否则应用不知道该改什么');
  return { ...asked, approves: decision === 'approve' };
}

function requireInReview(meta: VersionMeta): void {
  if (statusOf(meta) !== 'review')
    throw new Refusal('illegal_transition', `只有 review 状态可审核，当前 ${statusOf(meta)}`);
}

/** What is published must be what was checked: it may have been sent back, replaced and submitted again meanwhile. */
function requireSame(current: VersionMeta, checked: VersionMeta): void {
  // The hash shows a replaced package; the number of reviews shows the same package sent back and
  // submitted again. Checked with 1 entry, then rejected and resubmitted, it has 3, although the
  // hash is equal.
  if (current.sha256 === checked.sha256 && current.reviews?.length === checked.reviews?.length) return;
  throw new Refusal('illegal_transition', `${current.appId}@${current.version} 在审核期间重新送审，请重新审核`);
}

async function allChecks(parts: Needed, meta: VersionMeta, probe: boolean): Promise<GateCheck[]> {
  const { settings, signing, keyChecks } = parts;
  const artifactFile = storedArtifactPath(settings.dataRoot, meta);
  const checks = await runGates(settings.review, meta, { probe, canSign: signing.signKey !== null, artifactFile });
  return [...checks, await keyChecks.dataKeyGateForMeta(meta)]; // asked now, so that a revoked key counts at once
}

/**
 * For approvals alone; a rejection goes through whatever the gates found.
 */
function requirePassed({ checks, summary }: Evidence): void {
  const { pass, failed, hard, hardFailed, hardAck } = summary;
  if (pass) return;
  const names = hard.map(({ name }) => name).join('、');
  const more = { checks, failed, needsAck: hardAck.map(({ id }) => id) };
  // One gate that failed for good decides the answer, even if others merely wait for an
  // acknowledgement. `needsAck` names those in both cases.
  if (hardFailed.length > 0) throw new Refusal('gate_failed', `审核关未通过：${names}`, more);
  throw new Refusal('gate_required_ack', `还有 ${hardAck.length} 关需要管理员确认后才能发布：${names}`, more);
}

function note(
  dataRoot: string,
  { appId, version, status = 'dev' }: VersionMeta,
  { by, actorRole, action }: ReviewRecord,
  { checks, summary, acknowledgements }: Evidence,
): void {
  // The audit gets ids and counts, as the full checks are already in the version's history.
  // Spreading false adds nothing, so `ack` and `ackBy` appear only when something was
  // acknowledged.
  const detail = {
    actorRole,
    decision: action,
    status,
    hardFailed: summary.hard.map(({ id }) => id),
    passed: checks.filter(({ ok }) => ok).length,
    failed: summary.failed.length,
    ...(acknowledgements.length > 0 && {
      ack: acknowledgements.map(({ check, reason }) => `${check}: ${reason}`),
      ackBy: by,
    }),
  };
  audit(dataRoot, { actor: by, action: 'app.review', target: `app:${appId}@${version}`, detail });
}
