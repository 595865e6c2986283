import fs from 'node:fs';
import path from 'node:path';
import { codeRoot, installPath } from '#common';
import { resolveDsh } from '#runtime';

/** What a gateway is told in a working copy, where nobody has said otherwise. */
export function gatewayDefaults(): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = {};
  // An installed agent runtime comes first; the project's own serves where there is none.
  if (!resolveDsh().exists) env.DAVUDOV_DSH_BIN = path.join(codeRoot, 'apps/agent/main.mjs');
  // Without the market's public key the gateway installs no app from there.
  const appTrust = installPath('config', 'app-trust.pem');
  if (!process.env.APP_UPDATE_TRUST_PUB && fs.existsSync(appTrust)) env.APP_UPDATE_TRUST_PUB = appTrust;
  return env;
}
