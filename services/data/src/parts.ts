import { type AuditLog, createAuditLog } from '#audit';
import { type CapabilityService, createCapabilityService } from '#capability';
import type { ConnectorDriver } from '#contracts/connectors';
import { type AccessLog, createAccessLog } from './access-log.ts';
import { getDriver } from './connectors/drivers.ts';
import { createGates, type Gates } from './identity.ts';
import type { Settings } from './settings.ts';

/** What the routes of this service work with. */
export interface Parts {
  settings: Settings;
  gates: Gates;
  capabilities: CapabilityService;
  audit: AuditLog;
  accessLog: AccessLog;
  /** A connector that runs in this service. */
  getDriver(connectorId: string): ConnectorDriver | null;
  /** Milliseconds since 1970. */
  startedAt: number;
}

export function createParts(settings: Settings): Parts {
  const { auditFile, rotation: rotate, capabilityFile } = settings;
  const warn = (log: string) => (text: string) => console.warn(`[data/${log}] ${text}`);
  const audit = createAuditLog({ file: auditFile, rotate, onWarn: warn('audit') });
  // No app is registered here: what its key may touch is the whole of its rights.
  const authz = { data: { apps: [], capabilities: [], grants: [] } };
  return {
    settings,
    gates: createGates(settings),
    capabilities: createCapabilityService({ capabilityFile, audit, authz }),
    audit,
    accessLog: createAccessLog(settings.accessLog, warn('access'), rotate),
    getDriver: (connectorId) => getDriver(connectorId)?.driver ?? null,
    startedAt: Date.now(),
  };
}
