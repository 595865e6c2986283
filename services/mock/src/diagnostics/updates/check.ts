/*
 * Turns a list of feed addresses into one verdict about a client version. Feeds are vetted, asked
 * and judged one after another; the result is either a verdict, which ends the round, or a
 * problem, which is kept as an attempt. Without a verdict, the attempts are boiled down to one
 * error. Problems travel as return values, so that one bad feed leaves the next its turn.
 */
import { compareVersions, fetchJson, isRecord, isVersion, textOf } from '#common';
import type { LatestRelease, UpdateAttempt, UpdateErrorKind } from '#contracts/diagnostics';
import { isAllowedUrl, type UpdateConfig } from './config.ts';
import { classifyNetworkError, describeUpdateError } from './errors.ts';

export interface CheckRequest {
  current: string;
  platform?: string;
  feeds: string[];
  /** Longest wait for one feed. */
  timeoutMs?: number;
  config: UpdateConfig;
}

export interface Verdict {
  state: 'available' | 'up_to_date' | 'ahead';
  latest: LatestRelease;
  /** The update is mandatory for this version. */
  forced: boolean;
}

export type CheckResult = { current: string; checkedAt: number } & (
  | ({ ok: true; source: string } & Verdict)
  | { ok: false; state: 'failed'; error: CheckError; attempts: UpdateAttempt[] }
);

export interface CheckError {
  kind: UpdateErrorKind;
  /** Differs from `kind` when all that was missing is the network. */
  cause: UpdateErrorKind;
  message: string;
}

type Problem = { kind: UpdateErrorKind; message: string };

const NETWORK_KINDS: UpdateErrorKind[] = ['dns', 'timeout', 'connect', 'tls'];

/** Asks the feeds in turn whether a newer client exists; the first verdict counts. Never fails. */
export async function checkForUpdate(request: CheckRequest): Promise<CheckResult> {
  const { current, feeds } = request;
  const failed = (error: CheckError, attempts: UpdateAttempt[]) =>
    ({ ok: false, state: 'failed', current, error, attempts, checkedAt: Date.now() }) as const;
  // Checked before any request, since no answer could be compared with it; the attempts stay
  // empty.
  if (!isVersion(current)) {
    return failed({ kind: 'parse', cause: 'parse', message: `本地版本号不合法：${current}` }, []);
  }
  const attempts: UpdateAttempt[] = [];
  for (const feed of feeds) {
    const answer = await askFeed(feed, request);
    // Only a verdict has `state`; a problem has `kind` and `message`.
    if ('state' in answer) return { ok: true, ...answer, current, source: feed, checkedAt: Date.now() };
    attempts.push({ feed, ...answer });
  }
  return failed(summarise(attempts), attempts);
}

async function askFeed(feed: string, request: CheckRequest): Promise<Verdict | Problem> {
  const { current, platform = 'win-x64', timeoutMs = 5000, config } = request;
  // Tested here too, because the feeds come with the request and need not have passed through the
  // config reader.
  if (!isAllowedUrl(feed, config.allowedHosts)) {
    return { kind: 'http', message: '不安全的更新源（只允许 https / 本机 http）' };
  }
  const reply = await fetchJson(buildCheckUrl(feed, { platform, current }), {
    headers: { accept: 'application/json', 'user-agent': `davudov-tarnello/${current}` },
    timeoutMs,
  });
  // Status 0 is handled as a failure of the transport: its error and detail are searched together
  // for a known kind.
  if (reply.status === 0) {
    return { kind: classifyNetworkError(`${reply.error} ${reply.detail}`), message: reply.detail };
  }
  if (reply.status < 200 || reply.status > 299) return { kind: 'http', message: `HTTP ${reply.status}` };
  if (reply.json === undefined) return { kind: 'parse', message: `返回的不是 JSON：${reply.detail || '格式错误'}` };
  return judge(current, reply.json?.latest);
}

function buildCheckUrl(feed: string, parameters: Record<string, string>): URL {
  const url = new URL(feed);
  for (const [name, value] of Object.entries(parameters)) {
    // What the address already names wins: `/good?platform=mac` keeps `mac` and only gains
    // `current`.
    if (!url.searchParams.has(name)) url.searchParams.set(name, value);
  }
  return url;
}

const compareReleases = compareVersions('semantic');

function judge(current: string, value: unknown): Verdict | Problem {
  if (!isRecord(value)) return { kind: 'parse', message: '缺少 latest 字段' };
  const latest = normalizeLatest(value);
  const order = compareReleases(latest.version, current);
  if (order === null) return { kind: 'parse', message: `版本号不合法：${latest.version || '（空）'}` };
  // Order 0 is the same version; below 0 the feed is behind the client. `minFrom` is not looked at
  // in either case.
  if (order <= 0) return { state: order ? 'ahead' : 'up_to_date', latest, forced: false };
  const fromLowest = compareReleases(current, latest.minFrom);
  if (fromLowest === null) return { kind: 'parse', message: '更新源的 minFrom 不合法' };
  // With a `minFrom` of 0.9.0, client 0.8.9 compares below 0 and is forced; client 0.9.0 compares
  // as 0 and is forced only by `mandatory`.
  return { state: 'available', latest, forced: latest.mandatory || fromLowest < 0 };
}

/**
 * Fills gaps instead of failing: a size of `big` becomes 0 and a missing `minFrom` 0.0.0. Only the
 * boolean true makes an update mandatory, not a text that says so.
 */
function normalizeLatest(value: Record<string, unknown>): LatestRelease {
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
    platform: textOf(value.platform) || 'win-x64',
  };
}

/**
 * Takes a list or a single entry, each a text or a record with `text` or `message`. Entries
 * without words drop out, so `[{ text: 'a' }, 'b', {}]` gives `a` and `b`.
 */
function changeTexts(value: unknown): string[] {
  const entries = Array.isArray(value) ? value : [value];
  return entries
    .map((entry) => (isRecord(entry) ? textOf(entry.text) || textOf(entry.message) : textOf(entry)))
    .filter(Boolean);
}

/** One error for all attempts: "offline" only when the network failed every one of them. */
function summarise(attempts: UpdateAttempt[]): CheckError {
  const [first] = attempts;
  // Must precede the test below, which an empty list would pass.
  if (!first) return { kind: 'unknown', cause: 'unknown', message: describeUpdateError('unknown') };
  const cause = first.kind;
  if (attempts.every(({ kind }) => NETWORK_KINDS.includes(kind))) {
    const message = `${describeUpdateError('offline')}（${describeUpdateError(cause)}）`;
    return { kind: 'offline', cause, message };
  }
  // Mixed failures take the first feed's kind: a 503 followed by a timeout is reported as `http`.
  return { kind: cause, cause, message: describeUpdateError(cause, first.message) };
}
