/*
 * Works out what stands between an app's newest version and being online. `buildBlockers` measures
 * completeness and the production gate, then asks about review, deployment and listing in that
 * order. `gateOf` condenses the same two measures for the listing, and `nextActionOf` picks the
 * one step that the developer can take. Nothing is fetched here: the caller brings the app, the
 * catalogue and the facts.
 */
import { cutPoints } from '#common';
import type { AppSummary } from '#contracts/market-apps';
import type { MarketCatalog } from '#contracts/market-catalog';
import type {
  Blocker,
  BlockerReport,
  Completeness,
  NextAction,
  ProdGate,
  VersionState,
} from '#contracts/market-center';
import type { ListingState } from '#contracts/market-releases';
import { productionOf } from '../apps/listings/auto-follow.ts';
import { isExternal } from '../apps/types.ts';
import { resolveAppCatalog } from '../catalog.ts';
import { completenessOf, versionStateOf } from '../listings.ts';
import type { EnvFacts } from './facts.ts';

const COMMENT_LENGTH = 80;

/** What keeps an app's newest version from being online, in the order in which it can be dealt with. */
export function buildBlockers(app: AppSummary, catalog: MarketCatalog, facts: EnvFacts | null): BlockerReport {
  // Both measures are also returned, so callers needn't compute them again.
  const completeness = completenessOf(app, resolveAppCatalog(app, catalog));
  const external = isExternal(app);
  const prodGate = prodGateOf(app, facts, versionStateOf(app.versions[0]));
  // An external app is neither reviewed nor deployed here, so only missing market information can
  // block it.
  const blockers = [
    external ? null : reviewBlocker(app),
    external ? null : deployBlocker(app, prodGate),
    listingBlocker(app, completeness),
  ].filter((blocker) => blocker !== null);
  return { ready: blockers.length === 0, blockers, completeness, isExternal: external, prodGate };
}

/** Whether production runs the newest version, and that is approved. */
export function prodGateOf(app: AppSummary, facts: EnvFacts | null, latestState: VersionState | null): ProdGate {
  const none = { prodEnvId: null, prodVersion: null };
  if (isExternal(app)) return { ok: true, reason: null, ...none, notApplicable: true };
  // Without facts nothing can be said about production, and the gate stays closed rather than
  // open.
  if (!facts?.ok || !facts.vms) return { ok: false, reason: 'env_unreachable', ...none };
  const prod = productionOf(app.appId, facts.vms);
  // `productionOf` gives either an environment or, as a string, the reason why there is none.
  if (typeof prod === 'string') return { ok: false, reason: prod, ...none };
  const latest = app.versions[0]?.version;
  // The check for undefined matters: with no versions and an environment that reports none, the
  // two would otherwise be equal.
  const runsLatest = prod.status === 'running' && latest !== undefined && prod.appVersion === latest;
  const ok = runsLatest && latestState === 'approved';
  // `prod_not_deployed` also covers a newest version that does run but isn't approved. An empty
  // `appVersion` becomes null.
  return { ok, reason: ok ? null : 'prod_not_deployed', prodEnvId: prod.id, prodVersion: prod.appVersion || null };
}

/** Being listed is not the same as being in order: both the information and production have to be right. */
export function gateOf(listing: ListingState, { percent }: Completeness, prodGate: ProdGate) {
  // A closed production gate blocks in any listing state, incomplete information only once the app
  // is listed. With production in order and 80 percent, a listed app is `blocked`; an unlisted one
  // is `ok`, yet `gateReason` still says `listing_incomplete`.
  const blocked = !prodGate.ok || (listing === 'listed' && percent < 100);
  const gateReason = prodGate.ok
    ? percent < 100
      ? 'listing_incomplete'
      : null
    : (prodGate.reason ?? 'prod_not_deployed');
  return { gateState: blocked ? 'blocked' : 'ok', gateReason } as const;
}

/**
 * The order is the priority. Deployment codes are left out, so an app blocked by deployment alone
 * has nothing for its developer to do.
 */
const NEXT = ['no_version', 'review_rejected', 'not_submitted', 'review_pending', 'listing_incomplete'] as const;

/** What the app's developer can do. Where it runs is for others to settle. */
export function nextActionOf(blockers: Blocker[]): NextAction {
  // Goes by the order of `NEXT`, not of the blockers: given `listing_incomplete` and then
  // `review_pending`, it picks `review_pending`.
  const first = NEXT.flatMap((code) => blockers.filter((blocker) => blocker.code === code))[0];
  if (!first) return { code: 'none', label: '无待办', href: null };
  return { code: first.code, label: first.action?.label ?? '处理', href: first.action?.href ?? '#/my' };
}

function reviewBlocker({ appId, versions: [latest] }: AppSummary): Blocker | null {
  const page = (tab: string) => `#/apps/${encodeURIComponent(appId)}?tab=${tab}`;
  if (!latest) {
    const message = '还没有任何版本：先在客户端纳管或上传 .vapp';
    return { gate: 'intake', code: 'no_version', message, action: { label: '去上传', href: page('versions') } };
  }
  const { version, reviews } = latest;
  const state = versionStateOf(latest);
  if (state === 'in_review') {
    const href = `#/reviews?open=${encodeURIComponent(appId)}@${encodeURIComponent(version)}`;
    const message = `v${version} 正在审核中`;
    return { gate: 'review', code: 'review_pending', message, action: { label: '看审核', href } };
  }
  if (state === 'rejected') {
    // The latest rejection counts, as a version may hold several reviews.
    const said = reviews.findLast(({ action }) => action === 'reject')?.comment ?? '';
    // Line breaks and runs of spaces become single spaces before the cut, so the limit is spent on
    // text.
    const comment = cutPoints(said.replace(/\s+/g, ' ').trim(), COMMENT_LENGTH, '…');
    // An empty comment drops the colon too, leaving just `被驳回`.
    const message = `v${version} 被驳回${comment && `：${comment}`}`;
    return { gate: 'review', code: 'review_rejected', message, action: { label: '看意见', href: page('review') } };
  }
  // An approved version ends here with no blocker, as does an uploaded one whose reviews already
  // include a submission.
  if (state !== 'uploaded' || reviews.some(({ action }) => action === 'submit')) return null;
  const message = `v${version} 还没有送审`;
  return { gate: 'review', code: 'not_submitted', message, action: { label: '去送审', href: page('review') } };
}

function deployBlocker({ appId, versions }: AppSummary, { reason, prodVersion }: ProdGate): Blocker | null {
  // Leads to the overview of environments unless a case names another page.
  const blocker = (code: Blocker['code'], message: string, label: string, href = '#/env'): Blocker => ({
    gate: 'deploy',
    code,
    message,
    action: { label, href },
  });
  // The reasons of the gate serve as codes as they are, except `env_unreachable`, which becomes
  // `deploy_unknown`: the state isn't known to be bad.
  switch (reason) {
    case null:
      return null;
    case 'env_type_unclassified':
      return blocker(reason, '有环境还没分类（envType），无法判断哪个是生产环境', '去环境总览设置类型');
    case 'no_prod_env':
      return blocker(reason, '还没有任何「生产」类型的环境（建环境/设类型时手选 prod）', '去环境总览');
    case 'env_unreachable':
      return blocker('deploy_unknown', '环境服务不可达，无法判断生产部署状态；恢复后重试', '去环境总览重试');
    case 'prod_not_deployed': {
      // Stays empty for an app without versions, which can reach this case along with
      // `no_version`.
      const latest = versions[0] ? ` v${versions[0].version}` : '';
      const message = `生产环境没有在跑最新版本${latest}（当前 prod: ${prodVersion ?? '无'}）`;
      return blocker(reason, message, '去部署页看', `#/apps/${encodeURIComponent(appId)}?tab=deploy`);
    }
  }
}

function listingBlocker({ appId }: AppSummary, { missing }: Completeness): Blocker | null {
  // Nothing missing means no blocker; otherwise one blocker names all the gaps together.
  if (missing.length === 0) return null;
  const message = `市场信息缺 ${missing.length} 项：${missing.join('、')}`;
  const action = { label: '去补全', href: `#/apps/${encodeURIComponent(appId)}?tab=listing` };
  return { gate: 'listing', code: 'listing_incomplete', message, action };
}
