import { describeError } from '#common';
import type { UpdateErrorKind } from '#contracts/updates';
import type { Context } from './context.ts';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
/** Waits after failures of the network, one after the other; the last one repeats. */
export const RETRY_DELAYS_MS = [2, 5, 15, 30].map((minutes) => minutes * MINUTE_MS);
const NETWORK_KINDS: UpdateErrorKind[] = ['dns', 'timeout', 'connect', 'tls', 'offline'];
/** A timer that waits longer than 24 days goes off at once. */
const LONGEST_HOURS = 24 * 24;

export interface Schedule {
  start(): void;
  stop(): void;
  /** Another check soon, when only the network was missing. */
  retryAfter(kind: UpdateErrorKind): void;
  /** A check got through. */
  settle(): void;
}

/** When the updater checks by itself. None of its timers keeps the client alive. */
export function createSchedule(context: Context, check: () => Promise<unknown>): Schedule {
  const { board, config, log, options } = context;
  let first: NodeJS.Timeout | undefined;
  let periodic: NodeJS.Timeout | undefined;
  let retry: NodeJS.Timeout | undefined;
  let failures = 0;
  let stopped = false;

  const wanted = () => options.packaged && board.status.autoCheck && !stopped;
  const run = (name: string) => {
    if (wanted()) check().catch((fault) => log(`${name}失败：${describeError(fault)}`));
  };
  const cancel = () => {
    for (const timer of [first, periodic, retry]) clearTimeout(timer);
    failures = 0;
  };
  return {
    start() {
      cancel();
      if (!wanted()) return;
      const hours = Number(options.checkIntervalHours ?? config.checkIntervalHours) || 6;
      const period = Math.min(Math.max(hours, 1), LONGEST_HOURS) * HOUR_MS;
      first = setTimeout(run, options.firstCheckDelayMs, '启动检查').unref();
      periodic = setInterval(run, period, '定时检查').unref();
    },
    stop() {
      stopped = true;
      cancel();
    },
    retryAfter(kind) {
      if (!wanted() || !NETWORK_KINDS.includes(kind)) return;
      const delay = RETRY_DELAYS_MS[Math.min(failures, RETRY_DELAYS_MS.length - 1)]!;
      failures++;
      clearTimeout(retry);
      retry = setTimeout(run, delay, '重试检查').unref();
      log(`网络类失败，${delay / 1000}s 后重试（第 ${failures} 次）`);
    },
    settle() {
      failures = 0;
    },
  };
}
