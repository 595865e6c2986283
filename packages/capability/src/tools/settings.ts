import { withoutSlash } from '#common';
import type { ServicesConfig } from '#contracts/services';
import { servicesConfig } from '#profile';

/** What one process of the tool server works with. It is read at the start and holds for the process's life. */
export interface ToolSettings {
  /** The local gateway's address. */
  gatewayBase: string;
  /** The app on whose behalf the agent works. */
  app: string;
  /** The running turn, on which a question to the user can be hung; empty when there is none. */
  jobId: string;
  /** Names of the tools to offer; empty for all. */
  onlyTools: string[];
  target: DeviceTarget;
  /** Name the app in a header of its own where no key is at hand, as gateways of an older deployment expect. */
  legacyAppId: boolean;
}

/** Where device calls go: to the data asset service, or to the local gateway where none is set up. */
export interface DeviceTarget {
  mode: 'data' | 'mock';
  base: string;
  /** The data key that names the caller; may be empty. */
  key: string;
  /** The key is the client's own. When it has ended, the gateway has the next one. */
  ownKey?: boolean;
}

export function readSettings(env: NodeJS.ProcessEnv = process.env): ToolSettings {
  const gatewayBase = (env.DAVUDOV_MOCK || 'http://127.0.0.1:18080').replace(/\/$/, '');
  return {
    gatewayBase,
    app: env.DAVUDOV_APP || 'demo-app',
    jobId: env.DAVUDOV_JOB_ID?.trim() ?? '',
    onlyTools: (env.DAVUDOV_TOOLS ?? '')
      .split(',')
      .map((name) => name.trim())
      .filter(Boolean),
    target: resolveTarget(gatewayBase, env),
    legacyAppId: env.AUTH_LEGACY_APPID === '1',
  };
}

function resolveTarget(gatewayBase: string, env: NodeJS.ProcessEnv): DeviceTarget {
  const configured = dataService();
  const base = withoutSlash(env.DAVUDOV_DATA_BASE || configured?.base || '');
  // The client's own key comes before the one that the turn was given.
  const key = configured?.apiKey || env.DAVUDOV_DATA_KEY || '';
  return base
    ? { mode: 'data', base, key, ownKey: Boolean(configured?.apiKey) }
    : { mode: 'mock', base: gatewayBase, key };
}

function dataService(): ServicesConfig['data'] | null {
  try {
    const { configured, data } = servicesConfig();
    return configured && data.base ? data : null;
  } catch {
    return null; // a damaged configuration must not cost the agent its other tools
  }
}
