import { fetchJson, isVersion } from '#common';
import type { LatestRelease, RejectedFeed, UpdateAttempt, UpdateErrorKind } from '#contracts/updates';
import { isAllowedUrl, type UpdateConfig } from './config.ts';
import { classifyNetworkError, describeUpdateError, type Problem } from './errors.ts';
import { buildCheckUrl, normalizeLatest } from './feed.ts';
import { classifyUpdate } from './versions.ts';

export interface CheckRequest {
  current: string;
  platform?: string;
  feeds: string[];
  /** Those that the settings name beside them and that may not be asked. */
  rejected?: RejectedFeed[];
  /** Another client than the platform's. */
  fetchImpl?: typeof fetch;
  /** Longest wait for one feed. */
  timeoutMs?: number;
  config: Pick<UpdateConfig, 'allowedHosts'>;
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

export interface CheckError extends Problem {
  /** Differs from `kind` when all that was missing is the network. */
  cause: UpdateErrorKind;
  attempts: UpdateAttempt[];
}

/** Asks the feeds in turn whether a newer client exists; the first verdict counts. Never fails. */
export async function checkForUpdate(request: CheckRequest): Promise<CheckResult> {
  const { current, feeds, rejected } = request;
  const attempts: UpdateAttempt[] = [];
  const failed = (error: Omit<CheckError, 'attempts'>) =>
    ({ ok: false, state: 'failed', current, error: { ...error, attempts }, attempts, checkedAt: Date.now() }) as const;
  if (!isVersion(current)) return failed({ kind: 'parse', cause: 'parse', message: `本地版本号不合法：${current}` });
  for (const feed of feeds) {
    const answer = await askFeed(feed, request);
    if ('state' in answer) return { ok: true, ...answer, current, source: feed, checkedAt: Date.now() };
    attempts.push({ feed, ...answer });
  }
  return failed(summarise(attempts, rejected));
}

async function askFeed(feed: string, request: CheckRequest): Promise<Verdict | Problem> {
  const { current, platform, timeoutMs = 5000, fetchImpl, config } = request;
  if (!isAllowedUrl(feed, config)) return { kind: 'http', message: '不安全的更新源（只允许 https / 本机 http）' };
  const reply = await fetchJson(buildCheckUrl(feed, current, platform), {
    headers: { accept: 'application/json', 'user-agent': `davudov-tarnello/${current}` },
    timeoutMs,
    fetchImpl,
  });
  if (reply.status === 0) {
    return { kind: classifyNetworkError({ code: reply.error, message: reply.detail }), message: reply.detail };
  }
  if (reply.status < 200 || reply.status > 299) return { kind: 'http', message: `HTTP ${reply.status}` };
  if (reply.json === undefined) return { kind: 'parse', message: `返回的不是 JSON：${reply.detail || '格式错误'}` };
  return judge(current, reply.json?.latest);
}

function judge(current: string, value: unknown): Verdict | Problem {
  const found = normalizeLatest(value);
  if (!found.ok) return found.error;
  const { latest } = found;
  const verdict = classifyUpdate(current, latest.version, latest);
  if (verdict.state === 'failed') return verdict.error;
  return { state: verdict.state, latest, forced: verdict.state === 'available' && verdict.forced };
}

const NETWORK_KINDS: UpdateErrorKind[] = ['dns', 'timeout', 'connect', 'tls'];

const NO_FEED = '还没有配置更新源（config/update.json 的 feed）';

/** Why a feed is left out. Of its address only the host is told: the rest may hold a password. */
export function refusalOf({ feed }: RejectedFeed): string {
  return `更新源 ${URL.parse(feed)?.host || feed} 不能用（只允许 https、且主机列在 allowedHosts 里，或本机地址）`;
}

/** One error for all attempts: "offline" only when the network failed every one of them. */
function summarise(attempts: UpdateAttempt[], rejected: RejectedFeed[] = []): Omit<CheckError, 'attempts'> {
  const [first] = attempts;
  if (!first) {
    const why = rejected[0] ? refusalOf(rejected[0]) : NO_FEED;
    return { kind: 'unknown', cause: 'unknown', message: describeUpdateError('unknown', why) };
  }
  const cause = first.kind;
  if (attempts.every(({ kind }) => NETWORK_KINDS.includes(kind))) {
    const message = `${describeUpdateError('offline')}（${describeUpdateError(cause)}）`;
    return { kind: 'offline', cause, message };
  }
  return { kind: cause, cause, message: describeUpdateError(cause, first.message) };
}
