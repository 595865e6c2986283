import * as calls from '#contracts/app-work';
import { askGateway } from '../gateway.ts';

/** The gateway asks the market, and waits for it. */
const MARKET_MS = 40_000;
/** Packages can be large and lines slow; the gateway itself ends what has come to a stand. */
const PACKAGE_MS = 600_000;

export const publishSession = () => askGateway(calls.publishSession, {}, null, { timeoutMs: MARKET_MS });
export const signInPublisher = (email: string, password: string) =>
  askGateway(calls.signInPublisher, {}, { email, password }, { timeoutMs: MARKET_MS });
export const appAdoption = (name: string) => askGateway(calls.appAdoption, { name });
export const submitApp = (name: string, note: string) =>
  askGateway(calls.submitApp, { name }, { note }, { timeoutMs: PACKAGE_MS });
export const deleteMarketRecord = (name: string) =>
  askGateway(calls.deleteMarketRecord, { name }, null, { timeoutMs: MARKET_MS });
