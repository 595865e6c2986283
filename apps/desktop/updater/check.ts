/*
 * Asks the feeds once and turns the answer into a state on the board: `checking` first, then
 * `failed`, the state that the answer names, or `available`. The result tells the caller whether
 * to begin the download, which isn't started here.
 */
import { numberOf } from '#common';
import type { UpdateState } from '#contracts/updates';
import type { Context } from './context.ts';
import { byHandOnly, mayDownload } from './download.ts';
import type { Schedule } from './schedule.ts';

const MANUAL_LIMIT_MS = 5000;
const SCHEDULED_LIMIT_MS = 10_000;

/** Under way to an installation; a check would only disturb it. */
export const SETTLED: UpdateState[] = ['downloading', 'ready', 'applying'];

/** Asks the feeds, and says what follows. Gives true when the newer version should be fetched now. */
export async function askFeeds(
  context: Context,
  schedule: Schedule,
  { manual, timeoutMs }: { manual: boolean; timeoutMs?: number },
): Promise<boolean> {
  const { board, config, core, log, options } = context;
  const { current } = board.status;
  board.change('checking', { error: null, note: '' });
  // Without a timeout from the caller, a manual check gets 5000 ms and a scheduled one 10000 ms.
  const result = await core.checkForUpdate({
    current,
    platform: options.platform,
    feeds: config.feed,
    rejected: options.rejected,
    config,
    fetchImpl: options.fetchImpl,
    timeoutMs: numberOf(timeoutMs) || (manual ? MANUAL_LIMIT_MS : SCHEDULED_LIMIT_MS),
  });
  const { checkedAt } = result;
  if (!result.ok) {
    board.change('failed', { checkedAt, error: result.error, note: '' });
    log(`检查失败：${result.error.kind} ${result.error.message}`);
    schedule.retryAfter(result.error.kind);
    return false;
  }
  const { state, latest, forced } = result;
  // Set silently, because each branch below ends in a `change` that writes and emits these fields
  // together with the new state.
  board.set({ checkedAt, latest, forced });
  if (state !== 'available') {
    schedule.settle();
    board.change(state, { manualOnly: false, note: '' });
    log(`检查完成：${state}（本地 ${current} / 发布台 ${latest.version}）`);
    return false;
  }
  // A version that was rolled back stays `failed` here, before `available` could lead to fetching
  // it again; a release with another version number passes.
  if (core.compareVersions(latest.version, board.status.blockedVersion) === 0) {
    const message = `v${latest.version} 曾启动失败并回滚，已暂停自动安装`;
    board.change('failed', { error: { kind: 'health', message } });
    log(`跳过已回滚版本 ${latest.version}`);
    return false;
  }
  const byHand = byHandOnly(context, latest);
  const now = !byHand && mayDownload(context);
  board.change('available', { manualOnly: byHand !== null, note: byHand?.note ?? '' });
  log(`发现新版本 ${latest.version}（${byHand?.how ?? (now ? '后台下载' : '等待手动')}）`);
  return now;
}
