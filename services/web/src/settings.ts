import path from 'node:path';
import { codeRoot, numberOf, withoutSlash } from '#common';

/** What is read once, at the start. Empty: not set up. */
export interface Settings {
  host: string;
  port: number;
  /** Lets a browser in. Without it everybody who reaches the service is let in. */
  token: string;
  data: { base: string; key: string };
  /** The app market. */
  center: { base: string };
  env: { base: string; token: string };
  model: ModelSettings;
  /** Where people find the app market; the way through this service when empty. */
  marketUrl: string;
  /** The folder with the client's pages. */
  pages: string;
}

export interface ModelSettings {
  base: string;
  key: string;
  /** The endpoint's own choice when empty. */
  name: string;
  timeoutMs: number;
}

const USUAL_MODEL_MS = 60_000;

export function readSettings(env: NodeJS.ProcessEnv): Settings {
  const text = (name: string) => env[name]?.trim() ?? '';
  const base = (name: string) => withoutSlash(text(name));
  const marketUrl = text('WEB_MARKET_URL');
  if (marketUrl && !/^https?:$/.test(URL.parse(marketUrl)?.protocol ?? '')) {
    throw new Error(`WEB_MARKET_URL 需为 http 或 https 地址：${marketUrl}`);
  }
  return {
    host: text('WEB_HOST') || '127.0.0.1',
    port: Number(text('WEB_PORT') || 18300),
    token: text('WEB_AUTH_TOKEN'),
    data: { base: base('DATA_BASE'), key: text('DATA_APIKEY') },
    center: { base: base('CENTER_BASE') },
    env: { base: base('ENV_BASE'), token: text('ENV_TOKEN') },
    model: {
      base: base('WEB_LLM_BASE'),
      key: text('WEB_LLM_KEY'),
      name: text('WEB_LLM_MODEL'),
      timeoutMs: numberOf(env.WEB_LLM_TIMEOUT_MS) > 0 ? numberOf(env.WEB_LLM_TIMEOUT_MS) : USUAL_MODEL_MS,
    },
    marketUrl,
    pages: path.join(codeRoot, 'apps/web/public'),
  };
}
