/*
 * Gathers what a reviewer needs to decide about a version: its row in the app's record, the
 * reviews on that row and the manifest stored beside it. App and version must both exist,
 * otherwise a refusal ends the call before the manifest is read. Missing details become null or an
 * empty list.
 */
import { Refusal } from '#common';
import { existingApp } from '../apps/store/known-app.ts';
import { lastDecision, versionStateOf } from '../listings.ts';
import { readMeta } from '../store.ts';

/** One version on its way through the review. */
export async function reviewDetail(dataRoot: string, appId: string, version: string) {
  const app = await existingApp(dataRoot, appId);
  const row = app.versions.find((one) => one.version === version);
  if (!row) throw new Refusal('version_not_found', `版本不存在：${appId}@${version}`);
  const decided = lastDecision(row);
  // Takes the last submit in the stored order, so after submit, reject, submit the second
  // submission counts.
  const submitted = row.reviews.findLast(({ action }) => action === 'submit');
  return {
    appId,
    name: app.name,
    type: app.type,
    version,
    state: versionStateOf(row),
    legacyStatus: row.status,
    submittedAt: submitted?.at || row.updatedAt || row.uploadedAt || null,
    submittedBy: submitted?.by || null,
    size: row.size ?? null,
    sha256: row.sha256 || null,
    trusted: row.trusted,
    manifest: (await readMeta(dataRoot, appId, version))?.manifest ?? null,
    gates: decided?.checks ?? [],
    lastDecision: decided
      ? { action: decided.action, at: decided.at, by: decided.by || 'reviewer', comment: decided.comment }
      : null,
    history: row.reviews,
    readOnly: false,
    stageNote: '审核员/管理员可操作；通过后市场版本按「approved + prod 已部署 + 信息完整」自动跟随',
  };
}
