/*
 * Checks a published release from the outside and throws a RunFailure at the first thing that
 * doesn't hold. The feed is asked first, because its newest version settles which version the
 * installer's address and the website must carry. Progress goes out through the caller's say
 * function.
 */
import { fetchJson, inTries } from '#common';
import { askService } from '#contracts/ask-service';
import { checkForUpdate, type UpdateCheck } from '#contracts/releases';
import { RunFailure, type RunOptions } from './options.ts';

const LIMIT_MS = 30_000;
/**
 * With the pause below this makes 8 × 5000 ms, the 40 s that the failure text in verifySite states
 * as fixed words; change them together.
 */
const SITE_ATTEMPTS = 8;
const SITE_PAUSE_MS = 5000;

type Say = (text: string) => void;

/** Looks at a release as a client, a browser and a visitor of the website do. Without a version, at the newest one. */
export async function verifyAll(options: RunOptions, fileName: string, say: Say): Promise<void> {
  const { api, downloadBase, skipSite, sitePage } = options;
  const latest = await newestAt(api);
  say(`feed latest = ${latest?.version ?? '无'}（${latest?.size ?? 0} B）`);
  const version = options.version || latest?.version;
  // Without a wanted version the feed's own is taken, so just a missing release fails here. With
  // 1.4.0 wanted and 1.3.9 in the feed, the run ends before the download is looked at.
  if (!version || latest?.version !== version) {
    throw new RunFailure(`feed 最新版本是 ${latest?.version ?? '无'}，不是 ${version || '任何版本'}`);
  }
  await verifyDownload(`${downloadBase}/artifacts/${version}/${fileName || installerName(version)}`, say);
  if (!skipSite) await verifySite(sitePage, version, say);
}

export function installerName(version: string): string {
  return `qz-tarnello-${version}-win-x64.exe`;
}

async function newestAt(api: string): Promise<UpdateCheck['latest']> {
  const asked = { platform: 'win-x64', current: '0.0.0' };
  const reply = await askService(api, checkForUpdate, {}, asked, { timeoutMs: LIMIT_MS });
  const why = reply.detail || `HTTP ${reply.status}`;
  if (!reply.ok) throw new RunFailure(`feed 不可用：${api}${checkForUpdate.path}（${why}）`);
  return reply.data.latest ?? null;
}

async function verifyDownload(url: string, say: Say): Promise<void> {
  // HEAD brings the status and the size without the installer itself.
  const { ok, status, headers, detail } = await fetchJson(url, { method: 'HEAD', timeoutMs: LIMIT_MS });
  if (!ok) throw new RunFailure(`R2 不可下载：${url}（${detail || `HTTP ${status}`}）`);
  say(`R2 ${status} · ${headers.get('content-length')} B · ${url}`);
}

/** A website that was just deployed may show its old pages for a while. */
export async function verifySite(page: string, version: string, say: Say, pauseMs = SITE_PAUSE_MS): Promise<void> {
  const { ok } = await inTries(SITE_ATTEMPTS, pauseMs, async () => {
    const { ok, text } = await fetchJson(page, { timeoutMs: LIMIT_MS });
    // An error page that happens to mention the version must not count.
    return { ok: ok && text.includes(version) };
  });
  if (!ok) throw new RunFailure(`官网未出现 ${version}（已重试 40s）`);
  say(`官网已显示 ${version}`);
}
