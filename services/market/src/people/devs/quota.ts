import { cutPoints, numberOf, textOf } from '#common';
import type { DevProfile } from './store.ts';

/** Whether a value is a number of apps that a developer may own. */
export function isQuota(value: unknown, least = 1): value is number | string {
  const quota = numberOf(value);
  return Number.isInteger(quota) && quota >= least && quota <= 50;
}

/** An environment that isn't named stays as it is; an empty name takes it away. */
export function grant(dev: DevProfile, quota: number | string, envId: unknown): void {
  dev.quota = Number(quota);
  if (envId !== undefined) dev.envId = cutPoints(textOf(envId), 40);
}
