/*
 * Carries a build through review: submission turns a development build into a candidate of its
 * line, and a verdict then either marks that candidate rejected or turns it into the published
 * version. Each step runs inside `changeLedger`, loads the record through `existing`, makes its
 * checks and only then writes, with the audit entry after the change. Submission and approval give
 * the build another version, so callers must go on with the returned record; a rejection keeps the
 * number.
 */
import { asRecord, Refusal, textOf } from '#common';
import type { ClientRelease } from '#contracts/releases';
import { GATE_IDS, nextVersionFor, validateApprove, validateLine, validateSubmit } from '../state.ts';
import { appendAudit, baseVersion, changeLedger, listReleases, renameRelease, writeRelease } from '../store.ts';
import { existing, refuseFor } from './checks.ts';
import { NO_REVIEW } from './new-release.ts';

/** Gives a development build to the reviewers, as the next candidate of its line. */
export function submitRelease(root: string, version: string, actor: string): Promise<ClientRelease> {
  return changeLedger(root, async () => {
    const build = await existing(root, version);
    refuseFor(validateSubmit(build));
    const releases = await listReleases(root);
    const line = baseVersion(version);
    refuseFor(validateLine(line, releases));
    // The highest number counts and gaps are not filled: with `1.2.0-rc.1` and `1.2.0-rc.3` in the
    // ledger this gives `1.2.0-rc.4`.
    const to = nextVersionFor(line, releases, 'rc');
    const review = { ...NO_REVIEW, submittedAt: new Date().toISOString(), submittedBy: actor };
    const event = { action: 'submit', from: version, to, actor };
    const candidate = await renameRelease(root, build, to, { status: 'review', review }, event);
    await appendAudit(root, { action: 'submit', version: to, actor });
    console.log(`[release] 提交评审 ${version} → ${to}`);
    return candidate;
  });
}

export interface Verdict {
  reviewer: string;
  /**
   * Must not be empty for a rejection; an approval takes an empty one.
   */
  comment: string;
  /** What the reviewer says of each gate, by its id. */
  gates: Record<string, unknown>;
}

/** The candidate stays under review: it may be looked at again, or deleted. */
export function rejectRelease(root: string, version: string, verdict: Verdict): Promise<ClientRelease> {
  return changeLedger(root, async () => {
    const candidate = await existing(root, version);
    const { reviewer, comment, gates } = verdict;
    if (!reviewer) throw new Refusal('reviewer_required', '驳回也要署评审人');
    if (!comment) throw new Refusal('comment_required', '驳回必须写明原因');
    if (candidate.status !== 'review') {
      throw new Refusal('bad_state', `当前状态 ${candidate.status}，只有评审版可以驳回`);
    }
    const at = new Date().toISOString();
    // `status` stays `review`, and `removeBuild` goes by the decision written here. A second
    // rejection replaces reviewer, comment and gates, while the history keeps a line for each.
    const rejected = await writeRelease(root, {
      ...candidate,
      review: { ...candidate.review, decision: 'rejected', reviewer, comment, reviewedAt: at, gates },
      history: [...candidate.history, { at, action: 'reject', version, reviewer, comment }],
    });
    await appendAudit(root, { action: 'reject', version, actor: reviewer, comment });
    return rejected;
  });
}

/** Publishes a candidate that has passed every gate; it becomes the current release, whatever was so before. */
export function approveRelease(root: string, version: string, verdict: Verdict): Promise<ClientRelease> {
  return changeLedger(root, async () => {
    const candidate = await existing(root, version);
    const { reviewer, comment, gates } = verdict;
    const objections = validateApprove({ rec: candidate, gates, reviewer, releases: await listReleases(root) });
    // Only the first objection decides the code. `validateApprove` puts a missing reviewer ahead
    // of the gates, so that is refused as `reviewer_required` even while gates are open.
    if (objections[0]?.code === 'gate_not_passed') {
      throw new Refusal('gates_incomplete', objections[0].message, objections);
    }
    refuseFor(objections);
    const to = baseVersion(version);
    const at = new Date().toISOString();
    const { submittedAt = null, submittedBy = null } = candidate.review ?? {};
    // The checks above let through only verdicts with `pass === true` for every gate, so `true`
    // can be written outright. Going by `GATE_IDS` drops ids that are no gate.
    const passed = GATE_IDS.map((id) => [id, { pass: true, note: textOf(asRecord(gates[id]).note) }]);
    const decided = { decision: 'approved', reviewer, comment, reviewedAt: at } as const;
    const review = { submittedAt, submittedBy, gates: Object.fromEntries(passed), ...decided };
    const release = await renameRelease(
      root,
      candidate,
      to,
      { status: 'published', publishedAt: at, offlineAt: null, offlineReason: null, review },
      { action: 'publish', from: version, to, reviewer },
    );
    await appendAudit(root, { action: 'publish', version: to, actor: reviewer, from: version });
    console.log(`[release] 评审通过并发布 ${version} → ${to}`);
    return release;
  });
}
