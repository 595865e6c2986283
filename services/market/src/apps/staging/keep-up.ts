import { setTimeout as wait } from 'node:timers/promises';
import { describeError } from '#common';
import type { Settings } from '../../settings.ts';
import { listApps } from '../../store.ts';
import type { Staging } from './staging.ts';

const LOOK_EVERY_MS = 10_000;

interface Needed {
  settings: Pick<Settings, 'dataRoot'>;
  staging: Staging;
}

/**
 * Sees to it that reviews get their environments, and that these go, though this process was killed meanwhile or the
 * environment service is away for a time. Runs until the process ends.
 */
export async function keepUpReviewEnvs(parts: Needed): Promise<void> {
  const settled = new Set<string>();
  for (;;) {
    await look(parts, settled).catch((error) => console.warn(`[market] 审核环境未能核对：${describeError(error)}`));
    await wait(LOOK_EVERY_MS, undefined, { ref: false });
  }
}

/** `settled`: the apps of which an earlier process has left nothing undone. */
async function look({ settings, staging }: Needed, settled: Set<string>): Promise<void> {
  for (const { appId, versions } of await listApps(settings.dataRoot)) {
    if (settled.has(appId) && !versions.some(({ status }) => status === 'review')) continue;
    if (await staging.catchUp(appId)) settled.add(appId);
  }
}
