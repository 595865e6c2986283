/*
 * Moves an uploaded version into review. The stored record is read first and its data key checked
 * again; only then does `moveVersion` change the status, with a callback that judges the record it
 * is handed. The audit entry and the preparation of the review environment follow the move, so a
 * refusal leads to neither.
 */
import { Refusal } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import { audit } from '../../audit.ts';
import type { WriteIdentity } from '../../people/identities.ts';
import { canTransition } from '../../review.ts';
import type { Settings } from '../../settings.ts';
import { readMeta } from '../../store.ts';
import type { DataKeyChecks } from '../review/data-keys.ts';
import type { Staging } from '../staging/staging.ts';
import { moveVersion, statusOf } from './move.ts';

interface Needed {
  settings: Pick<Settings, 'dataRoot'>;
  keyChecks: DataKeyChecks;
  staging: Staging;
}

/** Hands a version in for its review. */
export async function submitVersion(
  { settings: { dataRoot }, keyChecks, staging }: Needed,
  appId: string,
  version: string,
  publisher: WriteIdentity,
): Promise<VersionMeta> {
  const uploaded = await readMeta(dataRoot, appId, version);
  if (!uploaded) throw new Refusal('not_found', `${appId}@${version} 尚未上传`);
  const key = await keyChecks.dataKeyGateForMeta(uploaded); // it was good at the upload
  if (!key.ok) throw new Refusal('data_key_invalid', key.detail);
  const at = new Date().toISOString();
  const by = publisher.actor === 'dev' ? publisher.dev.id : 'submitter';
  // Filled by the callback below, since the status that counts is that of the record being moved,
  // not of the one read above; the audit entry needs it afterwards.
  let from = '';
  const meta = await moveVersion(dataRoot, uploaded, 'review', { at, by, action: 'submit', comment: '' }, (current) => {
    from = statusOf(current);
    if (!canTransition(from, 'review'))
      throw new Refusal('illegal_transition', `${from} 不能直接进入 review（合法：dev→review、offline→review）`);
    const { dataKeyId, dataKey } = current;
    const anew = { reviewEnv: undefined }; // it is prepared for each submission
    // A key's check time becomes the instant of the submission. A record lacking either key field
    // only has its `reviewEnv` cleared.
    return dataKeyId && dataKey ? { ...anew, dataKey: { ...dataKey, checkedAt: at } } : anew;
  });
  console.log(`[market] 送审 ${appId}@${version}`);
  const target = `app:${appId}@${version}`;
  audit(dataRoot, { actor: publisher.actor, action: 'app.submit', target, detail: { from } });
  // Not awaited, so the caller has its answer before the environment is ready.
  void staging.startReviewEnvPreparation(appId, version);
  return meta;
}
