import fs from 'node:fs';
import path from 'node:path';
import { patiently, renamePatiently, transportCode, transportWords } from '#common';
import type { LatestRelease } from '#contracts/updates';
import { isAllowedUrl, type UpdateConfig } from './config.ts';
import { describeUpdateError, type Problem, parseProblem } from './errors.ts';

export interface DownloadRequest {
  url: string;
  /** Where the installer will lie; its bytes gather in `<dest>.part`. */
  dest: string;
  /** 0 when nobody told it. */
  expectedSize?: number;
  fetchImpl?: typeof fetch;
  onProgress?(progress: DownloadProgress): void;
  signal?: AbortSignal;
  /** Longest wait for the reply to begin. */
  timeoutMs?: number;
  /** Longest silence while it comes. */
  idleTimeoutMs?: number;
}

export interface DownloadProgress {
  /** In bytes, what an earlier attempt brought included. */
  received: number;
  total: number;
  percent: number;
}

export interface DownloadResult {
  ok: true;
  resumedFrom: number;
  /** In the partial file. */
  bytes: number;
  status: number;
}

/** The address of a release's installer, if it lies where installers may come from. */
export function resolveDownloadUrl(
  { url: given, downloadKey }: Pick<LatestRelease, 'url' | 'downloadKey'>,
  { downloadBase, allowedHosts, feed }: Pick<UpdateConfig, 'downloadBase' | 'allowedHosts' | 'feed'>,
): { ok: true; url: string } | { ok: false; error: Problem } {
  const joined =
    downloadKey && downloadBase && `${downloadBase.replace(/\/+$/, '')}/${downloadKey.replace(/^\/+/, '')}`;
  const address = given || joined;
  if (!address) return { ok: false, error: parseProblem('没有可用的下载地址') };
  const url = URL.parse(address);
  if (!url) return { ok: false, error: parseProblem('下载地址不合法') };
  const besideFeed = url.protocol === 'https:' && url.origin === URL.parse(feed[0] ?? '')?.origin;
  if (besideFeed || isAllowedUrl(url.href, { allowedHosts })) return { ok: true, url: url.href };
  return { ok: false, error: parseProblem(`下载地址不在白名单：${url.host}`) };
}

export function pendingDownloadPath(updatesDir: string, version: string): string {
  return path.join(updatesDir, 'downloads', `qz-tarnello-${version}-win-x64.exe`);
}

/** Takes over what an earlier attempt brought, and fetches the rest. Whoever calls it verifies the file. */
export async function downloadArtifact(request: DownloadRequest): Promise<DownloadResult> {
  const { url, dest, expectedSize = 0, fetchImpl = fetch, onProgress } = request;
  const { timeoutMs = 60_000, idleTimeoutMs = 60_000 } = request;
  const part = `${dest}.part`;
  fs.mkdirSync(path.dirname(dest), { recursive: true });
  const offset = resumeFrom(part, expectedSize);
  const watch = watchSilence(request.signal);
  try {
    watch.expect(timeoutMs, describeUpdateError('timeout'));
    // The bytes as they lie there: a packed reply has other lengths.
    const headers = { 'accept-encoding': 'identity', ...(offset ? { range: `bytes=${offset}-` } : {}) };
    const reply = await fetchImpl(url, { headers, signal: watch.signal });
    const { status } = reply;
    if (offset && status === 416) {
      await reply.body?.cancel();
      return { ok: true, resumedFrom: offset, bytes: offset, status };
    }
    if (status < 200 || status > 299) {
      await reply.body?.cancel();
      throw Object.assign(new Error(`HTTP ${status}`), { status });
    }
    const from = status === 206 ? offset : 0; // a server that knows no ranges sends the whole file again
    const total = expectedSize || Number(reply.headers.get('content-length')) + from || 0;
    const expectMore = () => watch.expect(idleTimeoutMs, '下载超时（长时间无数据）');
    if (reply.body) expectMore();
    else watch.end();
    const bytes = await addTo(part, from, reply, (received) => {
      if (reply.body) expectMore();
      onProgress?.({ received, total, percent: total ? Math.min(100, Math.floor((received / total) * 100)) : 0 });
    });
    return { ok: true, resumedFrom: from, bytes, status };
  } catch (fault) {
    throw watch.fault() ?? named(fault);
  } finally {
    watch.end();
  }
}

/** Gives the finished file its own name. */
export function promoteDownload(dest: string): string {
  patiently(() => fs.rmSync(dest, { force: true }));
  renamePatiently(`${dest}.part`, dest);
  return dest;
}

/** More than the release has can't be a beginning of it. */
function resumeFrom(part: string, expectedSize: number): number {
  const size = fs.statSync(part, { throwIfNoEntry: false })?.size ?? 0;
  if (!expectedSize || size <= expectedSize) return size;
  fs.rmSync(part);
  return 0;
}

/** Adds a reply's body to the partial file, piece by piece, and gives the file's length. */
async function addTo(
  part: string,
  from: number,
  reply: Response,
  onPiece: (received: number) => void,
): Promise<number> {
  const file = await fs.promises.open(part, from ? 'a' : 'w');
  let received = from;
  try {
    for await (const piece of reply.body ?? [new Uint8Array(await reply.arrayBuffer())]) {
      await file.appendFile(piece);
      received += piece.length;
      onPiece(received);
    }
    await file.sync();
  } finally {
    await file.close();
  }
  return received;
}

/** Cancels a transfer when what is expected doesn't come in time. */
function watchSilence(outer: AbortSignal | undefined) {
  const control = new AbortController();
  let timer: NodeJS.Timeout | undefined;
  return {
    signal: outer ? AbortSignal.any([control.signal, outer]) : control.signal,
    expect(limitMs: number, message: string) {
      clearTimeout(timer);
      const giveUp = () => control.abort(Object.assign(new Error(message), { code: 'ETIMEDOUT' }));
      timer = setTimeout(giveUp, limitMs);
    },
    end: () => clearTimeout(timer),
    fault: (): unknown => (control.signal.aborted ? control.signal.reason : undefined),
  };
}

/** The platform hides in a cause what went wrong; people and `classifyNetworkError` need its code and words. */
function named(fault: unknown): unknown {
  if (!(fault instanceof Error && fault.cause)) return fault;
  return Object.assign(new Error(transportWords(fault), { cause: fault }), { code: transportCode(fault) });
}
