/*
 * Hands out published apps: web apps run from the market or from an address elsewhere, native ones
 * come as installation files, and programs fetch packages, signatures and descriptors. Handlers
 * check the app id and version first, then access where the route asks for it, and then look up
 * the version. Sending is left to helpers that report whether the file was there, and a missing
 * one becomes a refusal. The routes marked raw write their own response; the other two return
 * theirs.
 */
import type { ServerResponse } from 'node:http';
import { Refusal } from '#common';
import { RUN_CSP } from '#contracts/app-pages';
import { isValidAppId, isValidVersion } from '#contracts/manifest';
import type { VersionMeta } from '#contracts/market-apps';
import { answer, contentType, type RouteContext, type RouteSpec, route, sendContent } from '#server';
import { downloadAccess } from '../../apps/delivery/access.ts';
import { descriptorOf } from '../../apps/delivery/descriptor.ts';
import { packageDelivery, sendDownload } from '../../apps/delivery/download.ts';
import { nativeDelivery, typeOf } from '../../apps/delivery/native.ts';
import { appAddressElsewhere } from '../../apps/delivery/origin.ts';
import {
  AS_CONTRACT,
  AS_DOWNLOAD,
  AS_PACKAGE,
  latestPublished,
  publishedVersion,
} from '../../apps/delivery/published.ts';
import { openRunAsset } from '../../apps/delivery/run.ts';
import { replyHeaders } from '../../entrance.ts';
import type { Parts } from '../../parts.ts';
import { getApp, readMeta } from '../../store.ts';

/**
 * A client that names this type in its Accept header gets the package itself, even for a native
 * app.
 */
const PACKAGE_TYPE = 'application/vnd.vapp';
/**
 * Redirects and signatures depend on what is published and configured right now, so no cache may
 * keep them.
 */
const NO_STORE = { 'cache-control': 'no-store' };
/**
 * A type without an entry gives undefined, and sendNativeArtifact then falls back to its general
 * wording.
 */
const NOTHING_TO_INSTALL: Record<string, string> = { android: '发布包中没有 APK', harmony: '发布包中没有 HAP' };

/** The ways in which published apps leave the market: run in a browser, installed on a device, fetched by programs. */
export function deliveryRoutes({ settings, identities }: Parts): RouteSpec[] {
  const { dataRoot, environmentId } = settings;
  const { requireDownloadAccess, requireContractAccess } = downloadAccess(settings, identities);
  const headers = replyHeaders(settings.corsOrigin);
  const raw = { raw: true };

  async function run({ req, res, params: { appId = '', path = '' } }: RouteContext) {
    // This comes before the checks: if the app has an address elsewhere, the browser is sent there
    // and nothing is decided here.
    const elsewhere = appAddressElsewhere(req, settings);
    if (elsewhere) return redirect(res, elsewhere);
    if (!isValidAppId(appId)) throw new Refusal('bad_app_id', 'appId 不合法');
    await requireDownloadAccess({ req }, appId);
    const { name, content, close } = await openRunAsset(dataRoot, appId, path);
    try {
      // HTML pages alone get the security policy: index.html and INDEX.HTM match the pattern,
      // main.js doesn't. With no-cache a browser may keep a file but has to ask again before using
      // it.
      await sendContent(req, res, content, {
        ...headers,
        'content-type': contentType(name),
        'cache-control': 'no-cache',
        ...(/\.html?$/i.test(name) && { 'content-security-policy': RUN_CSP }),
      });
    } finally {
      // The asset stays open while it is sent, so it must be closed even if sending fails halfway.
      await close();
    }
  }

  async function get(ctx: RouteContext) {
    const { appId = '', version: named } = ctx.params;
    if (!isValidAppId(appId)) throw new Refusal('bad_app_id', 'appId 不合法');
    // Leaving the version out is allowed and means the latest published one; a version that is
    // given has to be well formed.
    if (named !== undefined && !isValidVersion(named)) throw new Refusal('bad_version', '版本号不合法');
    await requireDownloadAccess(ctx, appId);
    const app = await getApp(dataRoot, appId);
    if (!app) throw new Refusal('artifact_not_found', `应用不存在：${appId}`);
    const meta = await publishedVersion(dataRoot, appId, named ?? latestPublished(app, '下载'), AS_DOWNLOAD);
    const type = typeOf(meta);
    // A web app has nothing to install, so it opens in the browser instead. The run address names
    // the app but no version.
    if (type === 'web') return redirect(ctx.res, runPath(appId));
    await sendNativeArtifact(ctx, meta, NOTHING_TO_INSTALL[type]);
  }

  async function download(ctx: RouteContext) {
    const { appId, version } = placeIn(ctx);
    await requireDownloadAccess(ctx, appId);
    const meta = await publishedVersion(dataRoot, appId, version, AS_PACKAGE);
    // people want the program inside; clients and environments check the signature of the package
    const wantsPackage = ctx.req.headers.accept?.includes(PACKAGE_TYPE);
    // Web apps go on to the package in either case, for they have no installation file. A native
    // app gets there if the client asked for the package type.
    if (typeOf(meta) !== 'web' && !wantsPackage) return sendNativeArtifact(ctx, meta);
    if (!(await sendDownload(ctx, dataRoot, meta, packageDelivery(dataRoot, meta), headers)))
      throw new Refusal('artifact_not_found', `${appId}@${version} 制品文件缺失`);
  }

  async function sendNativeArtifact(ctx: RouteContext, meta: VersionMeta, nothing = '发布包里没有可下载的安装文件') {
    const name = `${meta.appId}@${meta.version}`;
    const found = await nativeDelivery(dataRoot, meta);
    // Two cases share one code: here the version has no native file to offer, below it names one
    // that isn't in the store.
    if (!found) throw new Refusal('artifact_missing_native', `${name}：${nothing}`);
    if (!(await sendDownload(ctx, dataRoot, meta, found, headers)))
      throw new Refusal('artifact_missing_native', `${name} 的安装包文件不存在`);
  }

  return [
    route('GET|HEAD', '/market/run/:appId', raw, ({ req, res, params }) =>
      redirect(res, appAddressElsewhere(req, settings) ?? runPath(params.appId!)),
    ),
    route('GET|HEAD', '/market/run/:appId/*path', raw, run),
    route('GET|HEAD', '/market/get/:appId', raw, get),
    route('GET|HEAD', '/market/get/:appId/:version', raw, get),
    route('GET|HEAD', '/market/dl/:appId/:version', raw, download),
    route('GET', '/market/sig/:appId/:version', {}, async (ctx) => {
      const { appId, version } = placeIn(ctx);
      const meta = await readMeta(dataRoot, appId, version);
      const name = `${appId}@${version}`;
      // readMeta returns versions of whatever status, so the status is checked here by hand. A
      // version that is neither signed nor published is answered with signature_not_found, since
      // that check comes first.
      if (!meta?.signatureB64) throw new Refusal('signature_not_found', `${name} 没有签名可提供`);
      if (meta.status !== 'published') throw new Refusal('not_published', `${name} 未发布，签名不对外提供`);
      const type = { 'content-type': 'text/plain; charset=utf-8' };
      return answer({ headers: { ...type, ...NO_STORE }, body: `${meta.signatureB64}\n` });
    }),
    route('GET', '/market/api/v1/apps/:appId/:version/descriptor', {}, async (ctx) => {
      const { appId, version } = placeIn(ctx);
      // Descriptors have an access rule of their own, apart from the one for downloads.
      await requireContractAccess(ctx, appId);
      const meta = await publishedVersion(dataRoot, appId, version, AS_CONTRACT);
      return descriptorOf(meta, environmentId);
    }),
  ];
}

/**
 * The slash at the end matters: from /market/run/pump/ a page's relative main.js resolves to
 * /market/run/pump/main.js, without it to /market/run/main.js. Encoding keeps the id within one
 * path segment.
 */
const runPath = (appId: string) => `/market/run/${encodeURIComponent(appId)}/`;

function redirect(res: ServerResponse, location: string): void {
  // A 302 is temporary, so clients come back to the market's address next time and follow changes
  // of the target.
  res.writeHead(302, { location, ...NO_STORE }).end();
}

/**
 * A part missing from the path becomes an empty string and goes through the same check as a
 * malformed one.
 */
function placeIn({ params: { appId = '', version = '' } }: RouteContext) {
  if (!isValidAppId(appId) || !isValidVersion(version)) throw new Refusal('bad_request', 'appId/version 不合法');
  return { appId, version };
}
