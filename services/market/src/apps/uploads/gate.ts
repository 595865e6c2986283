/*
 * Decides whether an upload may begin and hands back the identity it will be written under. The
 * right to the app id comes first, then a developer's quota, then whether signatures can be
 * verified at all, and last the form of the id and the version.
 */
import { Refusal } from '#common';
import { quotaOf } from '../../devs.ts';
import type { Asked, Identities, WriteIdentity } from '../../people/identities.ts';
import type { Settings } from '../../settings.ts';
import { isValidAppId, isValidVersion } from '../../store.ts';
import { ownedApps } from '../owners.ts';
import type { Signing } from '../signing/signing.ts';

interface Needed {
  settings: Settings;
  identities: Identities;
  signing: Signing;
}

/** Files are named after it. */
const LONGEST_VERSION = 100;

/** Who may upload this version of an app, decided before a byte of it is read. */
export async function requireUpload(
  { settings, identities, signing }: Needed,
  asked: Asked,
  appId: string,
  version: string,
): Promise<WriteIdentity> {
  const writer = await identities.requireWrite(asked, appId, { conflict: 'app_id_taken' });
  if (writer.actor === 'dev') await requireRoom(settings.dataRoot, writer.ownerId, appId);
  // Without a public key no signature could be verified, so uploads are refused unless the
  // settings allow unsigned ones.
  if (signing.trustPubKeys.length === 0 && !settings.allowUnsigned) {
    const how = '如需临时联调请显式设置 MARKET_ALLOW_UNSIGNED=1';
    throw new Refusal('trust_not_configured', `本实例未配置验签公钥；${how}`);
  }
  if (!isValidAppId(appId)) throw new Refusal('bad_app_id', 'appId 需为小写字母开头、只含 a-z0-9-，长度 2–39');
  if (!isValidVersion(version) || version.length > LONGEST_VERSION)
    throw new Refusal('bad_version', '版本号需形如 1.2.3');
  return writer;
}

/** New versions of one's own apps always have room. */
async function requireRoom(dataRoot: string, devId: string, appId: string): Promise<void> {
  const owned = await ownedApps(dataRoot, devId);
  const quota = await quotaOf(dataRoot, devId);
  // With a quota of 3 and 3 apps owned, a fourth id is refused, while a new version of one of the
  // three passes.
  if (owned.has(appId) || owned.size < quota) return;
  const used = owned.size;
  const state = `默认额度 ${quota} 个应用，已用完（已占 ${used} 个）`;
  throw new Refusal('quota_exceeded', `${state}；要更多应用或独立环境请提交申请`, { quota, used, apps: [...owned] });
}
