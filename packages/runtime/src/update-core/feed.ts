import { isRecord, isVersion, textOf } from '#common';
import type { LatestRelease } from '#contracts/updates';
import { type Problem, parseProblem } from './errors.ts';

export const DEFAULT_PLATFORM = 'win-x64';

/** What a feed's own address already says stays as it is. */
export function buildCheckUrl(feed: string, current: string, platform = DEFAULT_PLATFORM): string {
  const url = new URL(feed);
  for (const [name, value] of Object.entries({ platform, current })) {
    if (!url.searchParams.has(name)) url.searchParams.set(name, value);
  }
  return url.href;
}

/** A feed's `latest` as a release, or why it is none. `requireDownload` also wants what a download needs. */
export function normalizeLatest(
  value: unknown,
  { requireDownload = false }: { requireDownload?: boolean } = {},
): { ok: true; latest: LatestRelease } | { ok: false; error: Problem } {
  const refuse = (message: string) => ({ ok: false, error: parseProblem(message) }) as const;
  if (!isRecord(value)) return refuse('缺少 latest 字段');
  const latest = releaseOf(value);
  if (!isVersion(latest.version)) return refuse(`版本号不合法：${latest.version || '（空）'}`);
  if (requireDownload) {
    if (!latest.downloadKey && !latest.url) return refuse('缺少 downloadKey/url');
    if (latest.size <= 0) return refuse('缺少 size');
    if (!/^[\da-f]{64}$/.test(latest.sha256)) return refuse('缺少合法 sha256');
  }
  return { ok: true, latest };
}

function releaseOf(value: Record<string, unknown>): LatestRelease {
  return {
    version: textOf(value.version),
    size: Number.isFinite(value.size) ? (value.size as number) : 0,
    sha256: textOf(value.sha256).toLowerCase(),
    signatureB64: textOf(value.signatureB64),
    downloadKey: textOf(value.downloadKey),
    url: textOf(value.url),
    mandatory: value.mandatory === true,
    minFrom: textOf(value.minFrom) || '0.0.0',
    notes: textOf(value.notes),
    changelog: changeTexts(value.changelog),
    publishedAt: value.publishedAt ?? null,
    platform: textOf(value.platform) || DEFAULT_PLATFORM,
  };
}

function changeTexts(value: unknown): string[] {
  const entries = Array.isArray(value) ? value : [value];
  return entries
    .map((entry) => (isRecord(entry) ? textOf(entry.text) || textOf(entry.message) : textOf(entry)))
    .filter(Boolean);
}
