/*
 * Reads accounts and apps side by side and joins them into one reply for the users page.
 */
import type { AdminAppRow } from '#contracts/market-admin';
import type { PublicUser } from '#contracts/market-people';
import type { Reply } from '#kit';
import { listApps } from '../../calls/admin.ts';
import { whyNot } from '../../calls/market.ts';
import { listUsers } from '../../calls/people.ts';

export interface Users {
  users: PublicUser[];
  apps: AdminAppRow[];
  /** Why the apps could not be read; then nobody's may be changed. */
  appsFault: string;
}

export async function readUsers(signal: AbortSignal): Promise<Reply<Users>> {
  const [people, apps] = await Promise.all([listUsers(signal), listApps(signal)]);
  // Without the accounts there is nothing to show, so their failure fails the whole.
  if (!people.ok) return { ...people, data: undefined };
  const { users } = people.data;
  // Failed apps leave the accounts readable; `appsFault` tells an unread list from an empty one.
  const data = apps.ok ? { users, apps: apps.data.apps, appsFault: '' } : { users, apps: [], appsFault: whyNot(apps) };
  return { ...people, data };
}
