import { setTimeout as wait } from 'node:timers/promises';
import { describeError } from '#common';
import { changeVm } from '#contracts/environments';
import { keeperIndex } from '../../apps/owners.ts';
import { ENV_TIMEOUT_MS, readEnvironments } from '../../environment-service/all-environments.ts';
import type { EnvironmentClient } from '../../environment-service/client.ts';

/** What became of the environments that had no owner. */
interface BackfillCounts {
  checked: number;
  filled: number;
  /** Nobody knows whose they are, and nothing is guessed. */
  unowned: number;
  failed: number;
  /** The first ones that got an owner, or would get one. */
  changed: { envId: string; appId: string; ownerId: string }[];
}

export type BackfillResult = BackfillCounts & ({ ok: true } | MissedEnvironments);

/** Nobody could tell which environments there are. */
interface MissedEnvironments {
  ok: false;
  /** Of the environment service's reply; 0 when none came. */
  status: number;
  reason: string;
}

/** Writes into older environments who owns them, as the market knows it from their apps. */
interface OwnerBackfill {
  run(options?: { dryRun?: boolean }): Promise<BackfillResult>;
  /**
   * The same by the way, at most once a minute. Whoever lists environments waits only a moment for it, and hears when
   * they can't be read, which would take as long once more.
   */
  runByTheWay(): Promise<MissedEnvironments | null>;
}

const BACKFILL_THROTTLE_MS = 60_000;
/** A little longer than a reading takes that comes to nothing. */
const PATIENCE_MS = ENV_TIMEOUT_MS + 200;
const MOST_NAMED = 20;

export function createOwnerBackfill(dataRoot: string, environments: EnvironmentClient): OwnerBackfill {
  let finishedAt = Number.NEGATIVE_INFINITY;
  let current: Promise<BackfillResult | null> | null = null;

  async function run({ dryRun = false } = {}): Promise<BackfillResult> {
    const counts: BackfillCounts = { checked: 0, filled: 0, unowned: 0, failed: 0, changed: [] };
    const { data: vms, status, reason } = await readEnvironments(environments);
    if (!vms) return { ok: false, status, reason, ...counts };
    const keepers = await keeperIndex(dataRoot);
    for (const { id: envId, appId, ownerId: known } of vms) {
      counts.checked++;
      if (known) continue;
      const app = keepers.get(appId ?? '');
      if (!app?.ownerId) {
        counts.unowned++;
        continue;
      }
      const { ownerId, ownerName, ownerEmail, appName } = app;
      if (!dryRun) {
        const owner = { ownerId, ownerName, ownerEmail, appName };
        const patched = await environments.change(changeVm, { id: envId }, owner, ENV_TIMEOUT_MS);
        counts[patched.ok ? 'filled' : 'failed']++;
        if (!patched.ok) continue;
      }
      if (counts.changed.length < MOST_NAMED) counts.changed.push({ envId, appId: app.appId, ownerId });
    }
    finishedAt = performance.now();
    return { ok: true, ...counts };
  }

  return {
    run,
    async runByTheWay() {
      if (performance.now() - finishedAt < BACKFILL_THROTTLE_MS) return null;
      current ??= run()
        .catch((error) => {
          console.warn(`[market] 环境 owner 回填失败（不影响读）: ${describeError(error)}`);
          return null;
        })
        .finally(() => {
          current = null;
        });
      const result = await Promise.race([current, wait(PATIENCE_MS, null, { ref: false })]);
      return result?.ok === false ? result : null;
    },
  };
}
