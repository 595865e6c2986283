import type { ConnectorHealth, ConnectorProbe } from '#contracts/connector-health';
import type { Reply } from '#kit';
import { askGateway, path } from '../gateway.ts';

/** Each connector has ten seconds to reach its upstream. */
const PROBE_MS = 20_000;

/** Asks the upstream of every connector. */
export function connectorsHealth(): Promise<Reply<ConnectorHealth>> {
  return askGateway('/data/v1/connectors/health', { timeoutMs: PROBE_MS });
}

export function connectorHealth(id: string): Promise<Reply<ConnectorProbe>> {
  return askGateway(path`/data/v1/connectors/${id}/health`, { timeoutMs: PROBE_MS });
}
