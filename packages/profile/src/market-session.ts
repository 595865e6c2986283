import fs from 'node:fs';
import path from 'node:path';
import { installPath, isRecord, readJson, replaceJson } from '#common';
import type { MarketSessionDoc } from '#contracts/services';
import { userDataRoot } from './folders.ts';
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
