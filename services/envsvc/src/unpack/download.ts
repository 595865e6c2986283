import { createHash } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { Readable, Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { newId, patiently, transportWords } from '#common';

export interface DownloadedArtifact {
  file: string;
  sha256: string;
  bytes: number;
}

const SILENCE_MS = 30_000;

/**
 * Fetches a package into a folder where each lies under its own digest. A slow line may take any time; one on which
 * nothing arrives any more is given up.
 */
export async function downloadArtifactToCache(
  artifactUrl: string,
  cacheDir: string,
  expectSha256 = '',
  silenceMs = SILENCE_MS,
): Promise<DownloadedArtifact> {
  fs.mkdirSync(cacheDir, { recursive: true });
  const arriving = path.join(cacheDir, newId('.tmp-'));
  try {
    const { sha256, bytes } = await fetchTo(arriving, artifactUrl, silenceMs);
    if (bytes === 0) throw new Error('拉取到的制品为空');
    const expected = expectSha256.trim().toLowerCase();
    if (expected && expected !== sha256) {
      throw new Error(`制品 sha256 不匹配：期望 ${expected.slice(0, 12)}…，实际 ${sha256.slice(0, 12)}…`);
    }
    const file = path.join(cacheDir, `${sha256}.vapp`);
    patiently(() => fs.renameSync(arriving, file));
    return { file, sha256, bytes };
  } finally {
    fs.rmSync(arriving, { force: true });
  }
}

async function fetchTo(file: string, url: string, silenceMs: number): Promise<{ sha256: string; bytes: number }> {
  const silence = new AbortController();
  const giveUp = () => silence.abort(new Error(`${silenceMs} ms 内没有收到数据：${url}`));
  const timer = setTimeout(giveUp, silenceMs);
  const hash = createHash('sha256');
  let bytes = 0;
  const measure = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      timer.refresh();
      bytes += chunk.length;
      hash.update(chunk);
      done(null, chunk);
    },
  });
  try {
    // The market hands out what is inside a package unless it is asked for the package itself.
    const headers = { accept: 'application/vnd.vapp' };
    const reply = await fetch(url, { headers, signal: silence.signal });
    if (!reply.ok) {
      await reply.body?.cancel();
      throw new Error(`拉取制品失败 HTTP ${reply.status}：${url}`);
    }
    await pipeline(Readable.from(reply.body ?? []), measure, fs.createWriteStream(file, { flush: true }));
    return { sha256: hash.digest('hex'), bytes };
  } catch (fault) {
    throw silence.signal.aborted ? silence.signal.reason : new Error(transportWords(fault), { cause: fault });
  } finally {
    clearTimeout(timer);
  }
}
