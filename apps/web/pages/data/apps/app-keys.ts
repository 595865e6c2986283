import * as calls from '#contracts/app-keys';
import { type RequestOptions, wholeReply } from '#kit';
import { askGateway } from '../gateway.ts';
import { askMarket } from '../market.ts';

/** The gateway asks the market, and the market the data service. */
const MARKET_MS = 40_000;

export const dataKeyStatus = (name: string, options: Pick<RequestOptions, 'timeoutMs' | 'signal'> = {}) =>
  askGateway(calls.dataKeyStatus, { name }, null, { timeoutMs: MARKET_MS, ...options });
export const writeKeyBack = (name: string) => askGateway(calls.writeKeyBack, { name }, null, { timeoutMs: MARKET_MS });
export const requestKey = async (name: string, wish: calls.KeyWish) =>
  wholeReply(await askGateway(calls.requestAppKey, { name }, wish, { timeoutMs: MARKET_MS }));
export const withdrawKeyRequest = (name: string, id: string) =>
  askGateway(calls.withdrawAppKeyRequest, { name, id }, null, { timeoutMs: MARKET_MS });

// The same of the market itself, for a browser that holds a developer's session.
export const dataKeyAtMarket = (appId: string) =>
  askMarket(calls.appKeyStanding, { appId }, null, { timeoutMs: MARKET_MS });
export const requestKeyAtMarket = (appId: string, wish: calls.KeyWish) =>
  askMarket(calls.fileKeyRequest, {}, { appId, ...wish }, { timeoutMs: MARKET_MS });
