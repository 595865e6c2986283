/*
 * Makes the connectors that the demonstration calls. `buildConnector` returns a function that
 * reads the shipped routes file, applies changes in memory and creates a connector from the
 * result; `breakerConnector` needs no file and writes out a complete configuration with one
 * endpoint.
 */
import fs from 'node:fs/promises';
import { type Connector, createConnector, DEFAULT_ROUTES_PATH } from '../../connector.ts';
import type { Logger } from '../../invoke.ts';
import type { RoutesFile } from '../../types.ts';

export const DIRECT = 'iot-engine-direct';

/** Builds a connector from the shipped routes file, changed in memory alone. */
export type BuildConnector = (change?: (file: RoutesFile) => void) => Promise<Connector>;

export function buildConnector(directBase: string | undefined): BuildConnector {
  return async (change) => {
    // Read anew for each connector, so the changes of one scenario do not leak into the next.
    const file: RoutesFile = JSON.parse(await fs.readFile(DEFAULT_ROUTES_PATH, 'utf8'));
    // The base is set before `change` runs, so a scenario can still replace it.
    if (directBase) setEndpointBase(file, DIRECT, directBase);
    change?.(file);
    return createConnector({ config: file });
  };
}

/**
 * Changes the given file in place; an id that no endpoint has changes nothing.
 */
export function setEndpointBase(file: RoutesFile, id: string, base: string): void {
  for (const endpoint of file.endpoints ?? []) {
    if (endpoint.id === id) endpoint.base = base;
  }
}

/** One endpoint with an impatient breaker. */
export function breakerConnector(base: string, logger?: Logger): Promise<Connector> {
  const capabilityId = 'iot.event.statistics';
  // Two failures open the breaker, and after 300 ms one trial call is let through. The secret
  // needs some text, because a token that resolves to nothing makes the lookup for the header
  // throw.
  const config: RoutesFile = {
    version: 1,
    description: '仅用于演示熔断的极简配置',
    breaker: { failureThreshold: 2, cooldownMs: 300, halfOpenMaxTries: 1 },
    secrets: { DAVUDOV_APP_TOKEN: 'demo-placeholder' },
    endpoints: [
      {
        id: 'flaky-server',
        kind: 'direct',
        base,
        auth: { type: 'AppToken', secretRef: 'DAVUDOV_APP_TOKEN' },
        timeoutMs: 1000,
        priority: 10,
      },
    ],
    capabilities: [
      {
        id: capabilityId,
        title: '告警统计（演示用）',
        description: '仅用于熔断演示',
        inputSchema: { type: 'object', properties: {} },
        outputSchema: { type: 'object', properties: { total: { type: 'integer' } } },
        access: 'read',
        sensitivity: 'P3',
        channel: 'A',
        version: '1.0.0',
        scope: [],
      },
    ],
    routes: [{ capabilityId, endpointCandidates: ['flaky-server'], method: 'GET', path: '/event/statistics' }],
  };
  return createConnector({ config, logger });
}
