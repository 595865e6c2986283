import fs from 'node:fs';
import path from 'node:path';
import { installPath, isRecord, readJson, replaceJson, textOf } from '#common';
import type { MarketSessionDoc } from '#contracts/services';
import { userDataRoot } from './folders.ts';
import { servicesConfig } from './services.ts';
import { variable } from './variables.ts';

export const userMarketSessionFile = () => path.join(userDataRoot(), 'state', 'market-session.json');
export const installMarketSessionFile = () => installPath('var', 'market-session.json');

/** The file to read: the user's own, or what an older client left in the install folder. */
export function marketSessionFile(): string {
  const own = marketSessionTarget();
  if (variable('DAVUDOV_MARKET_SESSION_FILE') || fs.existsSync(own)) return own;
  return fs.existsSync(installMarketSessionFile()) ? installMarketSessionFile() : own;
}

function marketSessionTarget(): string {
  return variable('DAVUDOV_MARKET_SESSION_FILE') || userMarketSessionFile();
}

export function readMarketSessionDoc(): MarketSessionDoc | null {
  const file = marketSessionFile();
  const found = readJson<MarketSessionDoc | null>(file, null, isRecord);
  // What an older client left in the install folder moves to the user's own at its first read.
  if (found && !variable('DAVUDOV_MARKET_SESSION_FILE') && file === installMarketSessionFile()) {
    try {
      replaceJson(userMarketSessionFile(), found, { private: true });
    } catch {
      // The old copy stays in use.
    }
  }
  return found;
}

export function writeMarketSessionDoc(session?: MarketSessionDoc | null): void {
  replaceJson(marketSessionTarget(), session ?? {}, { private: true, check: isRecord });
}

export const SESSION_LIFETIME_MS = 7 * 86_400_000;

/** The stored sign-in at the market, while it is good. */
export function marketSession(now = Date.now()): MarketSessionDoc | null {
  const session = readMarketSessionDoc();
  if (!isRecord(session?.user) || !session.at || now - session.at > SESSION_LIFETIME_MS) return null;
  return session;
}

/**
 * What identifies the user to the market of the project in use; empty when nobody is signed in there. Another address may
 * be another server, which must not get hold of it.
 */
export function marketToken(): string {
  const session = marketSession();
  const market = servicesConfig().center.base;
  return session?.center && market && session.center !== market ? '' : textOf(session?.token);
}
