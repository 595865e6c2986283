import { call } from './call.ts';
import type { DriverRecord } from './connectors.ts';

/** One connector of the data service, configured or not. */
export interface ConnectorListRow {
  id: string;
  name: string;
  version: string;
  configured: boolean;
  /** Its upstream address, or how it runs. */
  upstream?: string;
  capabilities: string[];
  /** Of a connector that came as a package. */
  lconn?: { sha256: string; file: string };
  /** Why it isn't configured. */
  reason?: string;
}

/** What the service knows of one connector, after asking its upstream. */
export interface ConnectorProbe extends Pick<ConnectorListRow, 'id' | 'name' | 'version' | 'configured'> {
  upstream: string | null;
  capabilities: string[];
  reason: string | null;
  /** Null when it isn't configured: nothing was asked then. */
  probe: ProbeResult | null;
  /** Null when it wasn't asked for. */
  catalog: { devices?: unknown; online?: unknown; asOf?: unknown } | { error: string; code: string | null } | null;
  /** Null when no running connector has reported under this id. */
  registry: { status: string; ageSec: number | null; limitSec: number | null; lastSeenAt: string | null } | null;
}

/** As its driver tells it. */
export interface ProbeResult extends DriverRecord {
  ok?: boolean;
  elapsedMs?: number;
  code?: string;
  error?: string;
}

export interface ConnectorHealth {
  /** ISO time at which the last probe ended. */
  asOf: string;
  environmentId: string;
  /** The IoT engine's address. */
  engine: string;
  count: number;
  configured: number;
  healthy: number;
  unhealthy: number;
  connectors: ConnectorProbe[];
}

export interface ConnectivityTest {
  ok: boolean;
  status: unknown;
  latencyMs: number;
  error: unknown;
}

/** Absent for an app, which comes with a key: how else the caller was let in. */
type Admitted = { source?: string };

export const listConnectors = call<null, Admitted & { appId: string | null; connectors: ConnectorListRow[] }>(
  'GET',
  '/data/v1/connectors',
);

/** Asks every upstream. `deep` as 0 leaves out how much each has. */
export const connectorHealth = call<{ deep?: 0 }, ConnectorHealth>('GET', '/data/v1/connectors/health');
export const probeConnector = call<{ deep?: 0 }, ConnectorProbe>('GET', '/data/v1/connectors/:id/health');
export const showConnector = call<null, Admitted & ConnectorProbe>('GET', '/data/v1/connectors/:id');
export const testConnector = call<null, Admitted & ConnectivityTest>('POST', '/data/v1/connectors/:id/test');
