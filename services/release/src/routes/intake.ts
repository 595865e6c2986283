/*
 * Takes new builds into the ledger in two ways: an installer streamed in the request body and
 * described by headers, or a JSON description of one that lies in the object storage already. Both
 * routes share one gate for the caller, turn the request into a plain Upload or Registration, pass
 * it to the steps in steps/intake.ts and answer 201 with the administrator's view. What is wrong
 * with the input leaves here as a Refusal with a code that the client can act on.
 */
import type { IncomingMessage } from 'node:http';
import { asList, asRecord, numberOf, Refusal, textOf, unescaped } from '#common';
import * as calls from '#contracts/releases';
import {
  answer,
  BodyTooLarge,
  type ReceivedFile,
  type RouteContext,
  type RouteSpec,
  readJsonBody,
  receiveFile,
  serve,
} from '#server';
import type { Parts } from '../parts.ts';
import { acceptUpload, checkUpload, type Registration, registerRelease, type Upload } from '../steps/intake.ts';
import { readDetails, readDetailsHeader } from '../steps/new-release.ts';
import { incomingDir, isValidPlatform, isValidVersion, USUAL_PLATFORM } from '../store.ts';
import { adminView } from './ledger.ts';

/**
 * 2 << 20 is 2,097,152 bytes, room enough for a description; the installer itself doesn't come
 * this way.
 */
const MOST_WORDS = 2 << 20;

export function intakeRoutes({ settings, access, trustKey }: Parts): RouteSpec[] {
  const { data, maxUpload, allowUnsigned } = settings;
  /** Who asks, and whether this service takes builds at all. */
  const caller = (ctx: RouteContext) => {
    access.admin(ctx);
    // Either a key or the explicit permission is enough; with neither, both routes refuse.
    if (trustKey || allowUnsigned) return;
    const more = '本实例未配置 RELEASE_TRUST_PUB；本地联调请显式设置 RELEASE_ALLOW_UNSIGNED=1';
    throw new Refusal('trust_not_configured', more);
  };

  return [
    serve(calls.uploadBuild, { caller, body: 'stream' }, async ({ req, params }) => {
      const upload = uploadIn(req, params.version);
      // Refuses what the headers alone give away before any of the body is stored. acceptUpload
      // decides again afterwards, as another upload of the same version may have come in during
      // the transfer.
      await checkUpload(data, upload);
      const received = await receive(req, incomingDir(data), maxUpload);
      try {
        const release = await acceptUpload(data, upload, received, trustKey);
        return answer({ status: 201, data: { ok: true, release: adminView(release) } });
      } catch (refusal) {
        // Whatever fails after the body has arrived, be it a Refusal or not, has to give up the
        // received file, or it would stay in the incoming folder.
        received.discard();
        throw refusal;
      }
    }),
    serve(calls.registerBuild, { caller, body: 'stream' }, async ({ req, params }) => {
      checkVersion(params.version);
      const registration = registrationIn(params.version, await wordsOf(req));
      const release = await registerRelease(data, registration, trustKey);
      return answer({ status: 201, data: { ok: true, release: adminView(release) } });
    }),
  ];
}

function checkVersion(version: string): void {
  if (!isValidVersion(version)) throw new Refusal('bad_version', '版本号不合法，应形如 0.5.0-dev.1');
}

function uploadIn({ headers }: IncomingMessage, version: string): Upload {
  const header = (name: string) => textOf(headers[`x-release-${name}`]);
  checkVersion(version);
  // An absent or empty header means the usual platform; a malformed one is refused rather than
  // replaced.
  const platform = header('platform') || USUAL_PLATFORM;
  if (!isValidPlatform(platform)) {
    throw new Refusal('bad_platform', '平台标识不合法（小写字母开头，2–24 位）');
  }
  const details = readDetailsHeader(header('meta'));
  // A file name that can't be decoded is kept as it came. Overwriting takes exactly "1", so "true"
  // doesn't do it, and the actor named in the details goes before the one in the header.
  return {
    version,
    platform,
    fileName: unescaped(header('filename')) ?? header('filename'), // headers carry no Chinese, so pages encode it
    overwrite: header('overwrite') === '1',
    signature: header('signature'),
    details,
    actor: details.actor || header('actor') || 'unknown',
  };
}

async function receive(req: IncomingMessage, folder: string, limit: number): Promise<ReceivedFile> {
  try {
    return await receiveFile(req, folder, { limit });
  } catch (error) {
    if (error instanceof BodyTooLarge) throw new Refusal('payload_too_large', `超过上限 ${limit} 字节`);
    // The cause goes to the log, and the client gets a general message.
    console.error('[release] 上传失败', error);
    throw new Refusal('upload_failed', '上传中断（详情见服务端日志）');
  }
}

async function wordsOf(req: IncomingMessage): Promise<Record<string, unknown>> {
  const body = await readJsonBody(req, MOST_WORDS);
  if (body.ok) return asRecord(body.value);
  throw body.error === 'too_large'
    ? new Refusal('payload_too_large', '请求体过大')
    : new Refusal('bad_request', '请求体不是合法 JSON');
}

function registrationIn(version: string, body: Record<string, unknown>): Registration {
  const platform = textOf(body.platform) || USUAL_PLATFORM;
  // Lowered before the check and before the signature is verified, because the signature covers
  // the lower-case digits.
  const sha256 = textOf(body.sha256).toLowerCase();
  const size = numberOf(body.size);
  const file = textOf(body.file);
  if (!isValidPlatform(platform)) throw new Refusal('bad_platform', '平台标识不合法');
  if (!/^[\da-f]{64}$/.test(sha256)) throw new Refusal('bad_sha256', 'sha256 必须是 64 位十六进制');
  // NaN fails the comparison and Infinity the second test, so what remains is a finite number
  // above zero.
  if (!(size > 0 && Number.isFinite(size))) throw new Refusal('bad_size', 'size 必须大于 0');
  // Slashes of both kinds and the two dot names are refused, since they would make the name a path
  // to somewhere else.
  if (!file || /[/\\]/.test(file) || file === '.' || file === '..') {
    throw new Refusal('bad_file', 'file 只能是文件名');
  }
  const details = readDetails({ ...body, changelog: asList(body.changelog) });
  return {
    version,
    platform,
    sha256,
    size,
    file,
    originalName: textOf(body.originalName) || file,
    signature: textOf(body.signature),
    details,
    actor: details.actor || 'unknown',
  };
}
