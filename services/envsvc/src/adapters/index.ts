/*
 * Chooses which driver runs the environments of this machine, the container one or the simulation,
 * and fills in its settings; an empty setting counts as unset, because `||` falls back on it too.
 */
import path from 'node:path';
import { numberOf } from '#common';
import type { HostAdapter } from '#contracts/environment-agents';
import { containerDriver } from './docker.ts';
import { simulatedDriver } from './mock.ts';

export { askHealth } from './health.ts';

/** The driver of this machine, by the settings of whoever runs environments on it. */
export function loadDriver(env: NodeJS.ProcessEnv, dataDir: string): HostAdapter {
  // Any other value, a misspelt one included, gives the simulation.
  if (env.ENV_DRIVER?.toLowerCase() !== 'docker') {
    return simulatedDriver({ portBase: numberOf(env.ENV_MOCK_PORT_BASE || 21_000) });
  }
  return containerDriver({
    root: path.resolve(env.ENV_DOCKER_ROOT || '/opt/davudov-env'),
    image: env.ENV_DOCKER_IMAGE || 'node:20-alpine',
    portBase: numberOf(env.ENV_DOCKER_PORT_BASE || 22_000),
    appEnv: path.join(dataDir, 'app-env'),
  });
}
