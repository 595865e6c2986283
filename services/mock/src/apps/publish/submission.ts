/*
 * Carries an adopted app to the market, or takes its market record away again. Sending runs in a
 * fixed order: the ledger gives identity and version, the app is packed under them, the package is
 * uploaded, a review is requested, and last the ledger notes the submission. A step that throws
 * leaves the later ones undone, so the ledger names a submission only after the market has
 * accepted the request.
 */
import { describeError, Refusal, textOf } from '#common';
import type { MarketDeletion, Submission } from '#contracts/app-work';
import type { Adoption } from '#contracts/apps';
import { listVersions, removeApp, submitVersion, uploadVersion } from '#contracts/market-apps';
import { asDeveloper, type Developer, refusedBy } from '../../market/developer.ts';
import { parseVersion } from '../adoption.ts';
import { appNamed, findApp, type WorkspaceApp } from '../folders.ts';
import { adoptionStore, identityOf } from '../identity.ts';
import { type PackedApp, packWorkspaceApp } from './packing.ts';

/**
 * An upload carries the whole package, so it gets twice the silence of the short requests: 30 s
 * against 15 s.
 */
const UPLOAD_SILENCE_MS = 30_000;
const ANSWER_LIMIT_MS = 15_000;

/** Sends the adopted version of an app to the market and asks for its review. One that broke off can be repeated. */
export async function submitApp(name: string, note: string): Promise<Submission> {
  const app = appNamed(name);
  const identity = identityOf(app);
  if (!identity.adopted) throw new Refusal('not_adopted', '应用尚未纳管：请先在右栏完成「纳管」并确定版本号');
  // Spreading counts code points instead of UTF-16 units, so an emoji stored as a surrogate pair
  // counts once. Nothing is trimmed, so blanks count too.
  if ([...note].length < 4) throw new Refusal('bad_note', '更新说明必填，至少 4 个字');
  const developer = await asDeveloper();
  const { appId, version } = adoptedIdentity(app);
  const packed = await packWorkspaceApp(app.name, { appId, version });
  await upload(developer, packed);
  const { status, statusLabel } = await askForReview(developer, packed);
  const submittedAt = new Date().toISOString();
  const { sha256, size: bytes } = packed;
  // The market has already accepted by now. A refusal from this step concerns the ledger alone and
  // does not withdraw the submission.
  recordSubmission(app, { version, sha256, status, submittedAt, marketBase: developer.base });
  return {
    ok: true,
    appId,
    version,
    sha256,
    bytes,
    status,
    statusLabel,
    market: developer.base,
    note,
    submittedAt,
  };
}

/**
 * Being adopted does not prove that the ledger holds a usable version, so it is read and parsed
 * here before anything is packed under it.
 */
function adoptedIdentity(app: WorkspaceApp): { appId: string; version: string } {
  const version = textOf(adoptionStore(app).read().version);
  if (!version) throw new Refusal('not_adopted', '纳管台账缺少版本号，请重新纳管');
  if (!parseVersion(version)) throw new Refusal('bad_version', `纳管版本号不合法：${version}`);
  return { appId: identityOf(app).appId, version };
}

async function upload(developer: Developer, packed: PackedApp): Promise<void> {
  const { appId, version, bytes } = packed;
  // Kept as a function so that the same bytes can go out a second time with one more header.
  const send = (headers: Record<string, string> = {}) =>
    developer.ask(uploadVersion, { appId, version }, bytes, {
      headers: { 'content-type': 'application/octet-stream', ...headers },
      silenceMs: UPLOAD_SILENCE_MS,
    });
  let reply = await send();
  // A 409 alone is not enough, and the code may arrive in either field of the reply.
  const known = reply.status === 409 && [reply.json?.error, reply.json?.reason].includes('version_not_increasing');
  // The forced upload is tried only when the market lists this exact version as unsubmitted. One
  // in review or published keeps its first 409, which becomes the refusal below.
  if (known && (await isUnsubmitted(developer, appId, version))) reply = await send({ 'x-market-force': '1' });
  if (!reply.ok) throw refusedBy(reply, { reason: 'market_upload_failed', message: '上传制品失败' });
}

/** The market has this very version already, from an attempt that broke off after the upload. */
async function isUnsubmitted(developer: Developer, appId: string, version: string): Promise<boolean> {
  const { data } = await developer.ask(listVersions, {}, { appId }, { silenceMs: ANSWER_LIMIT_MS });
  // Without a usable list the answer is no, so nothing is forced and the original conflict is
  // reported.
  const versions: unknown[] = Array.isArray(data?.versions) ? data.versions : [];
  return versions.some((one) => {
    const found = one as { version?: unknown; status?: unknown } | null;
    return found?.version === version && found.status === 'dev';
  });
}

async function askForReview(
  developer: Developer,
  { appId, version }: PackedApp,
): Promise<{ status: string; statusLabel: string }> {
  const manner = { silenceMs: ANSWER_LIMIT_MS, repeat: false };
  const reply = await developer.ask(submitVersion, {}, { appId, version }, manner);
  // A successful HTTP status can still carry ok: false in its body; both count as a refusal.
  if (!reply.ok || reply.json?.ok === false) {
    throw refusedBy(reply, { reason: 'market_submit_failed', message: '送审失败' });
  }
  return { status: textOf(reply.data.status) || 'review', statusLabel: textOf(reply.data.statusLabel) || '送审中' };
}

function recordSubmission(app: WorkspaceApp, market: NonNullable<Adoption['market']>): void {
  try {
    // The app may have vanished during the awaits before this call. No await lies between this
    // check and the change, and the error surfaces as adopt_write_failed.
    if (!findApp(app.name)) throw new Error('应用已被删除');
    adoptionStore(app).changeNow((adoption) => {
      adoption.market = market;
    });
  } catch (error) {
    throw new Refusal('adopt_write_failed', `纳管台账写入失败：${describeError(error)}`);
  }
}

/** Removes what the market keeps of an app that was never published. The app's folder stays. */
export async function deleteMarketRecord(name: string): Promise<MarketDeletion> {
  const app = findApp(name);
  if (!app) throw new Refusal('app_not_found', '应用不存在');
  const { appId, adopted } = identityOf(app);
  if (!adopted) throw new Refusal('not_adopted', '应用尚未纳管：市场里没有它的记录，直接删本地即可');
  const developer = await asDeveloper();
  const reply = await developer.ask(removeApp, { appId }, null, { silenceMs: ANSWER_LIMIT_MS });
  if (!reply.ok) throw refusedBy(reply, { reason: 'market_delete_failed', message: '删除市场记录失败' });
  // The ledger is not written here, so the app stays adopted under the same id.
  const versions = Array.isArray(reply.data.versions) ? reply.data.versions : [];
  return { ok: true, appId, versions, market: developer.base };
}
