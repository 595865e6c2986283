import type { RouteSpec } from '#server';
import { simRoutes } from './routes/index.ts';
import { frameSource } from './settings.ts';

/** Whether the local gateway answers for the business systems too. On a developer's machine only. */
export function simEnabled(): boolean {
  return process.env.SIM_ENABLED === '1' || process.env.DAVUDOV_DEV === '1';
}

export function loadSimRoutes(): RouteSpec[] {
  return simRoutes({ frameSource: frameSource(process.env) });
}
