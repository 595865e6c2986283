/*
 * Merges two sign-ins into one answer: a market user decides mode, name and source, and the local
 * user counts only without one.
 */
import type { IncomingMessage } from 'node:http';
import type { AccountStatus } from '#contracts/accounts';
import { servicesConfig } from '#profile';
import { currentUser } from './current.ts';
import { fetchMissingKey } from './data-key.ts';
import { readMode, readUsers } from './files.ts';
import { marketUser } from './market-session.ts';

/** Who is signed in, as the pages show it. Here a market session comes first. */
export async function accountStatus(req: IncomingMessage): Promise<AccountStatus> {
  const initialized = readUsers().length > 0;
  const market = marketUser();
  const local = currentUser(req);
  // Awaited first because `dataKey` below reads the configuration after this attempt; a failed
  // fetch is swallowed, so the status is still answered.
  await fetchMissingKey().catch(() => {});
  return {
    initialized,
    mode: market ? 'market' : readMode(),
    currentUser: market?.username ?? local,
    email: market?.email || null,
    role: market?.role ?? null,
    services: market?.services ?? null,
    source: market ? 'market' : local ? 'local' : null,
    dataKey: servicesConfig().data.apiKey !== '',
  };
}
