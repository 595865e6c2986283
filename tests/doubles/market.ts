import { createPrivateKey } from 'node:crypto';
import { createServer } from 'node:http';
import type { TestContext } from 'node:test';
import { generateKeyPair, sha256Hex, signBytes } from '#artifact';
import { asRecord, compareVersions, Refusal, textOf } from '#common';
import { isValidAppId, isValidVersion, type PackageManifest } from '#contracts/manifest';
import { answer, createService, type RouteContext, route } from '#server';
import { serve } from '../support.ts';
import type { DataServiceDouble } from './data-service.ts';
import type { EnvironmentsDouble } from './environments.ts';
import { type MarketAccount, marketAccounts } from './market/accounts.ts';
import { marketEnvironments } from './market/environments.ts';
import { createMarketKeys, type MarketKeys } from './market/keys.ts';
import { checkedManifest } from './market/packages.ts';

/**
 * Stands for the app market as far as developers, uploads, reviews and downloads go. It keeps the market's rules: who
 * owns an app, which versions may still change, what a package must hold, and who gets the bytes that were signed.
 */
export interface MarketDouble {
  url: string;
  /** The public key of its signatures, as PEM text. */
  trustKey: string;
  /** Signed-in accounts by their token. */
  accounts: Map<string, MarketAccount>;
  versions: MarketVersion[];
  /** `GET /market/api/v1/apps/pump-a` and so on, oldest first. */
  requests: string[];
  /** Only accounts get packages. */
  closed: boolean;
  /** Each entry breaks the connection of one request whose line begins with it, after the market has done its work. */
  breakAfter: string[];
  /** What a reviewer does. */
  decide(appId: string, version: string, decision: 'approve' | 'reject'): void;
  /** Ends all developer sessions. */
  endSessions(): void;
  /** Requests for data keys, and what approvers do with them. */
  keys: MarketKeys;
}

/** The services behind the market. Without them it says that they aren't set up. */
export interface MarketServices {
  data?: DataServiceDouble;
  environments?: EnvironmentsDouble;
}

export interface MarketVersion {
  appId: string;
  version: string;
  owner: string;
  status: 'dev' | 'review' | 'published' | 'offline';
  uploadedAt: string;
  reviews: { action: string }[];
  bytes: Buffer;
  manifest: PackageManifest;
  /** In place of the right ones. */
  signature?: string;
  sha256?: string;
}

const LABELS = { dev: '开发版', review: '送审中', published: '已发布', offline: '已下架' };
const STATUS: Record<string, number> = {
  unauthorized: 401,
  user_login_required: 401,
  bad_credentials: 401,
  login_required: 401,
  app_mismatch: 403,
  approval_required: 403,
  dev_forbidden: 403,
  env_readonly: 403,
  key_not_found: 403,
  key_revoked: 403,
  not_owner: 403,
  not_published: 403,
  not_found: 404,
  app_not_found: 404,
  artifact_not_found: 404,
  artifact_missing_native: 404,
  env_not_found: 404,
  env_request_not_found: 404,
  request_not_found: 404,
  unknown_action: 404,
  app_id_taken: 409,
  app_published: 409,
  illegal_transition: 409,
  not_abandonable: 409,
  not_pending: 409,
  not_resubmittable: 409,
  request_not_pending: 409,
  version_locked: 409,
  version_not_increasing: 409,
  env_unreachable: 502,
  data_not_configured: 503,
  env_not_configured: 503,
};
const byVersion = compareVersions('text');

export async function startMarket(t: TestContext, services: MarketServices = {}): Promise<MarketDouble> {
  const keys = generateKeyPair();
  const key = createPrivateKey(keys.privatePem);
  const { accounts, accountOf, account, developer, endSessions, routes: signIns } = marketAccounts();
  const market: MarketDouble = {
    url: '',
    trustKey: keys.publicPem,
    accounts,
    versions: [],
    requests: [],
    closed: false,
    breakAfter: [],
    decide(appId, version, decision) {
      const found = find(appId, version);
      if (found.status !== 'review') throw new Error(`${appId}@${version} is not in review`);
      found.status = decision === 'approve' ? 'published' : 'dev';
      found.reviews.push({ action: decision });
    },
    endSessions,
    keys: undefined as unknown as MarketKeys, // needs to know who asks
  };

  const versionsOf = (appId: string) =>
    market.versions.filter((one) => one.appId === appId).sort((a, b) => byVersion(b.version, a.version));
  function find(appId: string, version: string): MarketVersion {
    const found = versionsOf(appId).find((one) => one.version === version);
    if (found) return found;
    throw new Refusal('not_found', `${appId}@${version} 尚未上传`);
  }
  const identities = { account, developer, ownerOf: (appId: string) => versionsOf(appId)[0]?.owner };
  market.keys = createMarketKeys(identities, services.data);
  const row = ({ bytes, sha256, manifest, owner: _, signature: __, ...version }: MarketVersion) => ({
    ...version,
    statusLabel: LABELS[version.status],
    size: bytes.length,
    sha256: sha256 ?? sha256Hex(bytes),
    manifest,
  });

  function upload({ req, params, body, caller: owner }: RouteContext<string>) {
    const { appId = '', version = '' } = params;
    const known = versionsOf(appId);
    if (known[0] && known[0].owner !== owner) throw new Refusal('app_id_taken', `应用 ID ${appId} 已被其他开发者占用`);
    if (!isValidAppId(appId)) throw new Refusal('bad_app_id', 'appId 不合法');
    if (!isValidVersion(version)) throw new Refusal('bad_version', '版本号不合法');
    const manifest = checkedManifest(body, appId, version);
    const before = known.find((one) => one.version === version);
    if (before && (before.status !== 'dev' || before.reviews.length > 0)) {
      throw new Refusal('version_locked', `该版本${LABELS[before.status]}，不能覆盖；请提升版本号后重新上传`);
    }
    if (known[0] && byVersion(version, known[0].version) <= 0 && req.headers['x-market-force'] !== '1') {
      throw new Refusal('version_not_increasing', `已存在版本 ${known[0].version}；新版本必须更大`);
    }
    const uploadedAt = new Date().toISOString();
    const added: MarketVersion = {
      appId,
      version,
      owner,
      status: 'dev',
      uploadedAt,
      reviews: [],
      bytes: body,
      manifest,
    };
    market.versions = [...market.versions.filter((one) => one !== before), added];
    return answer({ status: 201, data: row(added) });
  }

  function download({ req, params }: RouteContext): MarketVersion {
    if (market.closed && !accountOf(req)) throw new Refusal('user_login_required', '请先登录');
    const found = find(params.appId!, params.version!);
    if (found.status !== 'published') throw new Refusal('not_published', '未发布版本不可下载');
    const native = (found.manifest.type ?? 'web') !== 'web';
    if (native && req.headers.accept !== 'application/vnd.vapp') {
      throw new Refusal('artifact_missing_native', '发布包里没有可下载的安装文件');
    }
    return found;
  }

  const service = createService({
    envelope: {
      success: (data) => ({ ok: true, ...asRecord(data) }),
      refusal: ({ reason, message }) => ({ error: reason, message }),
    },
    statuses: STATUS,
    before: ({ req, res, url }) => {
      const line = `${req.method} ${url.pathname}`;
      market.requests.push(line);
      const broken = market.breakAfter.findIndex((start) => line.startsWith(start));
      if (broken < 0) return false;
      market.breakAfter.splice(broken, 1);
      res.writeHead = () => res.destroy();
      return false;
    },
    routes: [
      ...signIns,
      ...market.keys.routes,
      ...marketEnvironments(identities, services.environments),
      route('GET', '/market/api/v1/dev/me', { caller: developer }, ({ caller }) => {
        const own = [...new Set(market.versions.filter(({ owner }) => owner === caller).map(({ appId }) => appId))];
        return { apps: own.map((appId) => ({ appId, versions: versionsOf(appId).map(row) })) };
      }),
      route('GET', '/market/api/v1/apps/:appId', {}, ({ params }) => {
        const versions = versionsOf(params.appId!);
        if (versions.length === 0) throw new Refusal('app_not_found', `应用不存在：${params.appId}`);
        return answer({ body: { appId: params.appId, versions: versions.map(row) } });
      }),
      route('GET', '/market/api/v1/versions', {}, ({ query }) => {
        const versions = versionsOf(query.appId ?? '').map(row);
        return answer({ body: { count: versions.length, versions } });
      }),
      route(
        'PUT',
        '/market/api/v1/artifacts/:appId/:version',
        { caller: developer, body: 'bytes', limit: 64 << 20 },
        upload,
      ),
      route('POST', '/market/api/v1/submissions', { caller: developer }, ({ body, caller }) => {
        const found = find(textOf(body?.appId), textOf(body?.version));
        if (found.owner !== caller) throw new Refusal('not_owner', '应用不属于你');
        if (!['dev', 'offline'].includes(found.status)) {
          throw new Refusal('illegal_transition', `${found.status} 不能直接进入 review`);
        }
        found.status = 'review';
        return { appId: found.appId, version: found.version, status: 'review', statusLabel: LABELS.review };
      }),
      route('DELETE', '/market/api/v1/dev/apps/:appId', { caller: developer }, ({ params, caller }) => {
        const versions = versionsOf(params.appId!);
        if (versions.length === 0) throw new Refusal('not_found', `应用 ${params.appId} 不存在（可能已被删除）`);
        if (versions[0]!.owner !== caller) throw new Refusal('not_owner', `应用 ${params.appId} 不属于你，不能删除`);
        if (versions.some(({ status }) => status === 'published' || status === 'offline')) {
          throw new Refusal('app_published', `应用 ${params.appId} 已经发布过，不能直接删除`);
        }
        market.versions = market.versions.filter(({ appId }) => appId !== params.appId);
        return { appId: params.appId, versions: versions.map(({ version, status }) => `${version}(${status})`) };
      }),
      route('GET', '/market/dl/:appId/:version', {}, (ctx) => answer({ body: download(ctx).bytes })),
      route('GET', '/market/sig/:appId/:version', {}, ({ params }) => {
        const { status, bytes, signature = signBytes(key, bytes) } = find(params.appId!, params.version!);
        if (status !== 'published') throw new Refusal('not_published', '未发布，签名不对外提供');
        return answer({ headers: { 'content-type': 'text/plain; charset=utf-8' }, body: `${signature}\n` });
      }),
    ],
  });
  market.url = await serve(t, createServer(service.handle));
  return market;
}
