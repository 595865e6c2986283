import fs from 'node:fs';
import path from 'node:path';
import { codeRoot, installPath } from '#common';
import { resolveDsh } from '#runtime';
import { DATA_SETTINGS, type HostSettings } from './settings.ts';

/** What the local gateway gets on top of this program's own environment. */
export function gatewayEnvironment({ gateway, gatewayPort, pagesPort, localToken }: HostSettings): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = {
    ...withBothNames(process.env),
    DAVUDOV_MOCK: gateway,
    MOCK_PORT: String(gatewayPort),
    WEB_PORT: String(pagesPort), // the gateway takes only pages from there for the user
    CAP_PERMISSION: process.env.CAP_PERMISSION || 'full',
    CAP_PERMISSION_TRUSTED: '1',
    DAVUDOV_LOCAL_TOKEN: localToken,
  };
  // Without the market's public key the gateway installs no app from there.
  const trust = process.env.APP_UPDATE_TRUST_PUB?.trim() || existing(installPath('config', 'app-trust.pem'));
  if (trust) env.APP_UPDATE_TRUST_PUB = trust;
  // An installed agent runtime comes first; the client's own serves where there is none.
  if (!resolveDsh().exists) env.DAVUDOV_DSH_BIN = path.join(codeRoot, 'apps/agent/main.mjs');
  return env;
}

/**
 * The page server reads the user's profile at every use. Of the data service it is told only what the operator set: a
 * value that came from a profile could not be taken back when the user switches to another one.
 */
export function pagesEnvironment({ gateway, gatewayPort, pagesPort, dataSettings }: HostSettings): NodeJS.ProcessEnv {
  const own = Object.entries(process.env).filter(([name]) => !DATA_SETTINGS.includes(name));
  return {
    ...Object.fromEntries(own),
    ...withBothNames(dataSettings),
    DAVUDOV_MOCK: gateway,
    MOCK_PORT: String(gatewayPort),
    WEB_PORT: String(pagesPort),
  };
}

/** The data key goes by two names, and each reader knows its own. */
function withBothNames(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const { DATA_API_KEY, DATA_APIKEY } = env;
  return { ...env, DATA_API_KEY: DATA_API_KEY ?? DATA_APIKEY, DATA_APIKEY: DATA_APIKEY ?? DATA_API_KEY };
}

function existing(file: string): string {
  return fs.existsSync(file) ? file : '';
}
