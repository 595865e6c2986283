/*
 * Decides whether a version may be deployed to an environment, and hands back its metadata for
 * building the deploy. The ids are checked first, then that the version exists, who owns the app,
 * whether it is offline, its stage and its kind. The first check that fails throws its own reason,
 * so their order settles which one the caller hears.
 */
import { Refusal, textOf } from '#common';
import type { PublicVm } from '#contracts/environments';
import type { VersionMeta } from '#contracts/market-apps';
import { skipReasonOf } from '../../apps/release/deployment.ts';
import { getListing } from '../../listings.ts';
import { isValidAppId, isValidVersion, ownerOf, readMeta } from '../../store.ts';
import type { EnvScopeIdentity } from './identity.ts';

interface Admitted {
  appId: string;
  version: string;
  meta: VersionMeta;
}

/**
 * The version that somebody wants to deploy, if it may run in that environment. The environment service would run any:
 * it knows neither reviews nor owners.
 */
export async function admit(
  dataRoot: string,
  who: EnvScopeIdentity,
  env: Pick<PublicVm, 'appId' | 'envType'>,
  body: Record<string, unknown>,
): Promise<Admitted> {
  // The body's app wins; the environment's own serves when none is named.
  const appId = textOf(body.appId) || textOf(env.appId);
  const version = textOf(body.version);
  if (!appId) throw new Refusal('app_required', '部署必须指定应用');
  if (!version) throw new Refusal('version_required', '部署必须指定版本');
  // Both must be well formed before they are used for a lookup under `dataRoot`; `../1` ends here.
  if (!isValidAppId(appId) || !isValidVersion(version))
    throw new Refusal('bad_request', 'appId/version 不合法（appId 小写字母开头；version 形如 1.2.3）');
  const meta = await readMeta(dataRoot, appId, version);
  if (!meta) throw new Refusal('version_not_found', `制品仓里没有 ${appId}@${version}，请先上传`);
  if (who.scope === 'own' && (await ownerOf(dataRoot, appId)) !== who.devId)
    throw new Refusal('not_app_owner', '这不是你的应用，不能部署它');
  if (meta.status === 'offline')
    throw new Refusal('version_not_allowed', '已下架版本不能部署，请选择其他版本或重新送审');
  requireStage(dataRoot, env.envType, meta);
  const unfit = skipReasonOf(meta);
  if (unfit) throw new Refusal(unfit, UNFIT[unfit]);
  return { appId, version, meta };
}

const UNFIT = {
  web_artifact: '网页构建产物不在环境里运行，审核通过后直接在浏览器打开',
  native_artifact: '安装包不在环境里运行，请下载到设备上安装',
};

/** How far a version must have come for a type of environment; development and tests take all. */
function requireStage(dataRoot: string, envType: PublicVm['envType'], { appId, version, status = 'dev' }: VersionMeta) {
  const listing = getListing(dataRoot, appId);
  if (envType === 'prod') {
    const online = listing?.currentVersion;
    if (!online) throw new Refusal('release_required', '该应用还没有线上版本，请先在市场控制台发布');
    // With 1.0.0 online, 1.1.0 is refused even if it is published.
    if (version === online) return;
    const message = `prod 只能部署当前线上版本 v${online}；${version} 不是线上版本`;
    throw new Refusal('version_not_allowed', message);
  }
  // A version still at `dev` gets into staging when the listing names it as the trial version.
  if (envType !== 'staging' || ['review', 'published'].includes(status) || version === listing?.trialVersion) return;
  const message = `staging 只能部署送审中、已发布或体验版版本；${version} 当前是 ${status}，也不是体验版`;
  throw new Refusal('version_not_allowed', message);
}
