/*
 * Holds one table of the services a slot can run and turns a command-line choice into names from
 * it. An entry knows only the key of its port, and its `env` function builds variables from
 * whatever row it is handed, so one table serves all slots. `spawnService` takes entry, port and
 * variables from here, and `healthUrl` joins `addressOf` with the health path.
 */
import { dataServiceHealth } from '#contracts/data-service';
import { envHealth } from '#contracts/environments';
import { marketHealth } from '#contracts/market-apps';
import { releaseServiceHealth } from '#contracts/releases';
import { fail } from '../print.ts';
import type { SlotPorts } from './slots.ts';

export interface ServiceDef {
  /** The file that is started, from the root. */
  entry: string;
  /**
   * A key, not a number: with `data`, slot 1 gives 18420 and slot 2 gives 18520.
   */
  port: keyof SlotPorts;
  /** What this service alone is told. */
  env(ports: SlotPorts): Record<string, string | number>;
  /** Answers with a success once the service works. */
  health: string;
}

/**
 * Services are told to listen here and `addressOf` builds on the same value, so health checks ask
 * where the service was told to be.
 */
const HOST = '127.0.0.1';

/** In the order in which all are started: each knows those before it. */
export const SERVICES = {
  data: {
    entry: 'services/data/src/server.ts',
    port: 'data',
    env: ({ data }) => ({ DATA_HOST: HOST, DATA_PORT: data }),
    health: dataServiceHealth.path,
  },
  market: {
    entry: 'services/market/src/server.ts',
    port: 'market',
    env: ({ market }) => ({ MARKET_HOST: HOST, MARKET_PORT: market }),
    health: marketHealth.path,
  },
  envsvc: {
    entry: 'services/envsvc/src/server.ts',
    port: 'envsvc',
    env: ({ envsvc }) => ({ ENV_HOST: HOST, ENV_PORT: envsvc }),
    health: envHealth.path,
  },
  release: {
    entry: 'services/release/src/server.ts',
    port: 'release',
    env: ({ release }) => ({ RELEASE_HOST: HOST, RELEASE_PORT: release }),
    health: releaseServiceHealth.path,
  },
  relay: {
    entry: 'services/webhook-relay/src/server.ts',
    port: 'relay',
    env: ({ relay }) => ({ RELAY_HOST: HOST, RELAY_PORT: relay }),
    health: '/health',
  },
  sim: {
    entry: 'services/sim/src/server.ts',
    port: 'sim',
    env: ({ sim }) => ({ SIM_HOST: HOST, SIM_PORT: sim }),
    health: '/health',
  },
  mock: {
    entry: 'services/mock/src/server.ts',
    port: 'mock',
    // It takes only the pages of the page server for the user.
    env: ({ mock, web }) => ({ MOCK_HOST: HOST, MOCK_PORT: mock, WEB_PORT: web }),
    health: '/health',
  },
  bff: {
    entry: 'services/web/src/server.ts',
    port: 'bff',
    // `WEB_PORT` is this service's own port here, while `mock` gets the page server's port under
    // that name.
    env: ({ bff }) => ({ WEB_HOST: HOST, WEB_PORT: bff }),
    health: '/shell.html',
  },
  web: {
    entry: 'scripts/serve-web.ts',
    port: 'web',
    env: ({ web, mock }) => ({ WEB_HOST: HOST, WEB_PORT: web, MOCK_PORT: mock, MOCK_BASE: addressOf(mock) }),
    health: '/shell.html',
  },
} satisfies Record<string, ServiceDef>;

export type ServiceName = keyof typeof SERVICES;

/**
 * Keys keep the order of the table, so moving an entry above changes this list too.
 */
export const ALL_SERVICES = Object.keys(SERVICES) as ServiceName[];
export const DEFAULT_ONLY = 'mock,web';

export function addressOf(port: number): string {
  return `http://${HOST}:${port}`;
}

/** The services that `--only` names, in its order. */
export function resolveTargets(only: string | true = DEFAULT_ONLY): ServiceName[] {
  // A bare switch arrives as `true` and becomes the name "true", which is reported as unknown.
  const names = String(only)
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean);
  // Wins over anything named beside it, even an unknown name. Callers get the shared array itself,
  // so they must not change it.
  if (names.includes('all')) return ALL_SERVICES;
  // `hasOwn` keeps inherited names such as `toString` from passing as services.
  const unknown = names.filter((name) => !Object.hasOwn(SERVICES, name));
  if (unknown.length) fail(`未知服务：${unknown.join(', ')}（可选：${ALL_SERVICES.join(', ')}）`);
  return names as ServiceName[];
}
