import type { AdminAppRow } from '#contracts/market-admin';
import type { DevApply, Developer } from '#contracts/market-people';
import type { Reply } from '#kit';
import { listApps } from '../../calls/admin.ts';
import { listApplies, listDevelopers } from '../../calls/people.ts';

export interface Developers {
  devs: Developer[];
  applies: DevApply[];
  apps: AdminAppRow[];
}

/** The developers, with what is known of their wishes and apps: without either the list still helps. */
export async function readDevelopers(signal: AbortSignal): Promise<Reply<Developers>> {
  const [devs, applies, apps] = await Promise.all([listDevelopers(signal), listApplies(signal), listApps(signal)]);
  if (!devs.ok) return { ...devs, data: undefined };
  const data = {
    devs: devs.data.devs,
    applies: applies.ok ? applies.data.applies : [],
    apps: apps.ok ? apps.data.apps : [],
  };
  return { ...devs, data };
}

/** Who registered before there were quotas has one app. */
export const quotaOf = ({ quota }: Developer) => quota ?? 1;
