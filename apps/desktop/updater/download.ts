/*
 * Decides whether a release may be fetched without the user, then downloads it, verifies it and
 * leaves a record of it for the next start. The bytes grow in a `.part` file, get their final name
 * after size, hash and signature were checked, and are then named in the pending record. The board
 * carries the state along the way. Network and file faults end in a scheduled retry, while refused
 * bytes are deleted and ask for none.
 */
import fs from 'node:fs';
import type { LatestRelease, UpdateStatus } from '#contracts/updates';
import type { VerifyResult } from '#runtime/update-core';
import type { Context } from './context.ts';
import { type PendingUpdate, readDocument, readPending, writeDocument } from './files.ts';
import type { Schedule } from './schedule.ts';

const HEADER_LIMIT_MS = 60_000;

/** Why a release can't be fetched by itself: for the log, and for the user. Null when it can. */
export function byHandOnly(context: Context, latest: UpdateStatus['latest']): { how: string; note: string } | null {
  const { core, config, files, options } = context;
  // The order counts: `start` may pass a null release when the trust root is missing, so the first
  // two answers must come before the release is read.
  if (!options.packaged) return { how: '开发模式不下载', note: '开发模式仅检查，不下载/安装' };
  if (!fs.existsSync(options.trustRootPath)) {
    return { how: '缺少信任根，只手动', note: '缺少信任根，只能手动下载' };
  }
  // Hundreds of megabytes that are refused in the end would be fetched again at every check.
  const release = latest as LatestRelease;
  if (!release.signatureB64) return { how: '未签名，只手动', note: '安装包没有签名，只能手动下载' };
  const found = core.resolveDownloadUrl(release, config);
  // Tests the path alone, so a query after `/a.zip` doesn't hide the ending. An address that can't
  // be resolved passes here, and `start` reports it as `failed`.
  if (found.ok && /\.zip$/i.test(new URL(found.url).pathname)) {
    return { how: '压缩包，只手动', note: '发布的是压缩包，只能手动下载安装' };
  }
  // Compared by hash, not by version: the same version published with other bytes gets a new
  // attempt.
  if (readDocument(files.refused)?.sha256 === release.sha256) {
    return { how: '签名不符，只手动', note: '安装包签名校验失败，只能手动下载' };
  }
  return null;
}

/**
 * Automatic downloads need automatic checks too. A missing `autoDownload` counts as on, since only
 * an explicit false turns it off.
 */
export function mayDownload({ board, config }: Context): boolean {
  return board.status.autoCheck && config.autoDownload !== false;
}

export interface Downloads {
  /** Fetches and verifies the newest release; only one at a time. */
  start(): Promise<void>;
  /** Gives up what is being fetched. */
  drop(): void;
}

export function createDownloads(context: Context, schedule: Schedule): Downloads {
  const { board, config, core, files, log, options } = context;
  let running: AbortController | null = null;

  async function start(): Promise<void> {
    const { latest } = board.status;
    if (!options.packaged) return log('开发模式不下载更新包');
    if (!fs.existsSync(options.trustRootPath)) log('缺少信任根：跳过后台下载（只允许手动下载）');
    else if (!latest || running) return;
    const byHand = byHandOnly(context, latest);
    if (byHand) return board.change('available', { manualOnly: true, note: byHand.note });
    const release = latest as LatestRelease;
    const found = core.resolveDownloadUrl(release, config);
    if (!found.ok) return board.change('failed', { error: found.error });
    const mine = new AbortController();
    // Nothing is awaited between the test of `running` and this line, so two calls can't both get
    // past it.
    running = mine;
    try {
      await fetchInstaller(context, release, found.url, mine.signal);
    } catch (fault) {
      // After `drop` the abort is expected: it must neither show as a failure nor plan a retry.
      if (!mine.signal.aborted) fail(fault as Error, core.pendingDownloadPath(files.folder, release.version));
    } finally {
      // After a `drop` a newer download may already own `running`; clearing it blindly would let a
      // third one begin beside it.
      if (running === mine) running = null;
    }
  }

  function fail(fault: Error, dest: string): void {
    const kind = core.classifyNetworkError(fault);
    // Kept for the next attempt, but not on a full disk: chats and records need the room more.
    if (kind === 'disk') fs.rmSync(`${dest}.part`, { force: true });
    board.change('failed', { error: { kind, message: core.describeUpdateError(kind, fault.message) } });
    log(`下载失败${kind === 'disk' ? '' : '（保留 .part 续传）'}：${kind} ${fault.message}`);
    schedule.retryAfter(kind);
  }

  return {
    start,
    // Clears `running` at once instead of waiting for the aborted download to end, so that a new
    // `start` isn't turned away.
    drop() {
      running?.abort();
      running = null;
    },
  };
}

async function fetchInstaller(
  context: Context,
  release: LatestRelease,
  url: string,
  signal: AbortSignal,
): Promise<void> {
  const { board, core, files, log, options } = context;
  const { version, size, sha256, signatureB64, mandatory } = release;
  const dest = core.pendingDownloadPath(files.folder, version);
  // Loaded before the first byte is fetched, because without the key nothing could be verified
  // afterwards.
  const publicKey = core.loadTrustRoot(options.trustRootPath);
  if (!publicKey) return discard(context, release, dest, { ok: false, reason: 'no_trust_root' });
  // One that found no room for its installation still waits; fetched again, it would take even more.
  const waiting = readPending(files.pending);
  // Checks the waiting file against the newest release, so an installer of an older version fails
  // here and the new one is downloaded.
  if (waiting && (await core.verifyArtifact({ file: waiting.file, size, sha256, signatureB64, publicKey })).ok) {
    const { downloadedAt } = waiting;
    board.change('ready', { percent: 100, received: size, total: size, downloadedAt, manualOnly: false, error: null });
    return log(`安装包已下载过，仍待安装：${version}`);
  }
  board.change('downloading', { percent: 0, received: 0, total: size, error: null });
  log(`开始下载 ${version}：${size} B（续传目标 ${dest}.part）`);
  await core.downloadArtifact({
    url,
    dest,
    expectedSize: size,
    fetchImpl: options.fetchImpl,
    timeoutMs: HEADER_LIMIT_MS,
    signal,
    // Where the download reports no total, the published size stands in for it.
    onProgress: ({ received, total, percent }) => board.progress({ received, total: total || size, percent }),
  });
  // Verified under its `.part` name, so that unverified bytes never get the final one.
  const verified = await core.verifyArtifact({ file: `${dest}.part`, size, sha256, signatureB64, publicKey });
  // A `drop` during the verification is noticed here; without this line the abandoned download
  // would still be promoted and recorded.
  signal.throwIfAborted();
  if (!verified.ok) return discard(context, release, dest, verified);
  // Promoted before the record is written: a stop between the two leaves an installer without a
  // record, not a record that names a missing file.
  core.promoteDownload(dest);
  const downloadedAt = options.now();
  const { forced } = board.status;
  const pending: PendingUpdate = {
    targetVersion: version,
    file: dest,
    sha256,
    size,
    signatureB64,
    mandatory,
    forced,
    downloadedAt,
    failures: 0,
  };
  writeDocument(files.pending, pending);
  const received = board.status.total;
  board.change('ready', { percent: 100, received, downloadedAt, manualOnly: false, error: null });
  log(`下载并校验通过，已就绪：${version}（下次启动安装）`);
}

/** Bytes that aren't the published ones are never taken up again. */
function discard(context: Context, release: LatestRelease, dest: string, verified: VerifyResult & { ok: false }): void {
  const { board, core, files, log } = context;
  const { reason, detail = '' } = verified;
  for (const file of [dest, `${dest}.part`]) fs.rmSync(file, { force: true });
  // Only a refused signature is remembered, which makes `byHandOnly` turn this hash away at later
  // checks. Other mismatches may be fetched again.
  if (reason === 'signature') writeDocument(files.refused, { sha256: release.sha256 });
  const error =
    reason === 'no_trust_root'
      ? {
          kind: 'signature' as const,
          message: '缺少签名信任根（config/update-trust.pem），已禁用静默安装；请手动下载',
        }
      : { kind: reason, message: core.describeUpdateError(reason, detail) };
  // A missing trust root was given the kind `signature` above, so it leaves the user with the
  // manual download just as a refused signature does.
  board.change('failed', { error, manualOnly: error.kind === 'signature' });
  log(`安装包校验失败：${reason} ${detail}`.trimEnd());
}
