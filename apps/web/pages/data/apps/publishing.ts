import type { Submission } from '#contracts/app-work';
import type { Adoption, DevSessionView } from '#contracts/apps';
import type { Reply } from '#kit';
import { askGateway, path } from '../gateway.ts';

/** The gateway asks the market, and waits for it. */
const MARKET_MS = 40_000;
/** Packages can be large and lines slow; the gateway itself ends what has come to a stand. */
const PACKAGE_MS = 600_000;

/** The session in which apps are published. The gateway makes one from the client's own sign-in. */
export function publishSession(): Promise<Reply<DevSessionView>> {
  return askGateway('/apps/market/session', { timeoutMs: MARKET_MS });
}

/** Publishes as somebody else from now on. */
export function signInPublisher(email: string, password: string): Promise<Reply<unknown>> {
  return askGateway('/apps/market/login', { body: { email, password }, timeoutMs: MARKET_MS });
}

/** Under which identity and version the user keeps an app. */
export function appAdoption(name: string): Promise<Reply<{ adopted: Partial<Adoption> | null }>> {
  return askGateway(path`/apps/${name}/adopt`);
}

/** Packs the adopted version, uploads it and asks for its review. */
export function submitApp(name: string, note: string): Promise<Reply<Submission>> {
  return askGateway(path`/apps/${name}/submit`, { body: { note }, timeoutMs: PACKAGE_MS });
}

/** Removes what the market keeps of an app that was never published. */
export function deleteMarketRecord(name: string): Promise<Reply<unknown>> {
  return askGateway(path`/apps/${name}/market-record`, { method: 'DELETE', timeoutMs: MARKET_MS });
}
