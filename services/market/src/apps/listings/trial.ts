/*
 * Sets and clears the trial version that an app's listing carries. Both functions read the old
 * value from the ledger, write the three trial fields together and then add an audit entry that
 * tells old from new.
 */
import { Refusal, textOf } from '#common';
import type { TrialVersion } from '#contracts/market-releases';
import { audit } from '../../audit.ts';
import type { WriteIdentity } from '../../people/identities.ts';
import { isValidVersion, readMeta } from '../../store.ts';
import { getListing, setListing } from './ledger.ts';

/** Offers one more version of an app for trying out. That deploys nothing and changes no version's state. */
export async function setTrial(
  dataRoot: string,
  appId: string,
  who: WriteIdentity,
  body: { version?: unknown; note?: unknown },
): Promise<TrialVersion> {
  const version = textOf(body.version);
  if (!isValidVersion(version)) throw new Refusal('version_required', 'version 必填且形如 1.2.3');
  // Every status but offline will do, so a version still in dev can be tried.
  const meta = await readMeta(dataRoot, appId, version);
  if (!meta || meta.status === 'offline')
    throw new Refusal('trial_not_allowed', `${appId}@${version} 不能设为体验版：版本不存在或已下架`);
  // Names the individual developer, as in dev:42, since the actor alone would only say that it was
  // one.
  const by = who.actor === 'dev' ? `dev:${who.dev.id}` : 'admin';
  const at = new Date().toISOString();
  // Has to be read before `setListing` replaces it, or the audit entry would show the new version
  // as the old one.
  const from = getListing(dataRoot, appId)?.trialVersion ?? '';
  await setListing(dataRoot, appId, { trialVersion: version, trialAt: at, trialBy: by }, { by: `trial:${by}` });
  audit(dataRoot, {
    actor: who.actor,
    action: 'app.trial',
    target: `app:${appId}@${version}`,
    detail: { from, to: version, op: 'set', note: textOf(body.note), trialBy: by },
  });
  console.log(`[market] 设置体验版 ${appId}@${version}`);
  return { version, at, by };
}

/** Gives whether there was one. */
export async function clearTrial(dataRoot: string, appId: string, { actor }: WriteIdentity): Promise<boolean> {
  const from = getListing(dataRoot, appId)?.trialVersion ?? '';
  // Written even when no trial was set; only the return value tells the two cases apart.
  await setListing(dataRoot, appId, { trialVersion: null, trialAt: null, trialBy: null }, { by: `trial:${actor}` });
  // An empty `from` stays empty, so the target reads app:pump and not app:pump@.
  const version = from && `@${from}`;
  const detail = { from, to: '', op: 'clear' };
  audit(dataRoot, { actor, action: 'app.trial', target: `app:${appId}${version}`, detail });
  console.log(`[market] 取消体验版 ${appId}${version}`);
  return from !== '';
}
