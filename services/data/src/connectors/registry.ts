/*
 * Keeps the registrations of running connectors in a JSON file, with a copy in memory, and works
 * out their health from the time they were last heard of. Reads go through `registrations`, which
 * loads the file once and then answers from memory. `register` and `report` begin with
 * `latestRegistrations`, check for domain conflicts and end in `keep`, so that a change builds on
 * what other processes wrote. Health is computed anew for each answer, since it changes with the
 * clock and not with the file.
 */
import path from 'node:path';
import { asRecord, fileVersion, installPath, isRecord, numberOf, readJson, recordsIn, replaceJson } from '#common';
import type { DeclaredNode } from '#contracts/catalog-views';
import { type ConnectorManifest, type DataDomain, validateConnectorManifest } from '#contracts/connectors';

/** A running connector: what it declares, and when it was last heard of. */
export interface ConnectorRegistration extends ConnectorManifest {
  /** ISO times. */
  registeredAt: string;
  updatedAt: string;
  lastSeenAt: string;
  /** Who registered it first. */
  registeredBy: RegisteredBy;
  /**
   * Counts accepted reports only; registering again leaves it as it was.
   */
  reportCount: number;
}

type RegisteredBy = 'session' | 'apptoken';

export interface HeartbeatHealth {
  status: 'healthy' | 'unhealthy' | 'unknown';
  ageSec: number | null;
  limitSec: number;
  lastSeenAt: string | null;
}

/**
 * What the connector declared, such as `intervalSec`, and what was worked out from its heartbeat
 * share one `health` object.
 */
export type WithHealth = Omit<ConnectorRegistration, 'health'> & {
  health: HeartbeatHealth & ConnectorManifest['health'];
};

/** A piece of data reaches the catalogue by one connector only: two would bring two views of who may have it. */
export interface DomainConflict {
  reason: 'duplicate_domain';
  existingConnector: string;
  domains: string[];
}

const USUAL_INTERVAL_SEC = 15;

/**
 * `version` belongs to the file as this process last read or wrote it, which is how a foreign
 * change is noticed. `file` is kept because another `CONNECTOR_DIR` calls for another load.
 */
let known: { file: string; version: string; connectors: ConnectorRegistration[] } | null = null;

/** The registrations are read again by the next operation: another process may have written them. */
export function invalidate(): void {
  known = null;
}

export function validateManifest(body: unknown): string | null {
  return validateConnectorManifest(body, { writesNeedReason: false });
}

export function register(
  manifest: ConnectorManifest,
  actor: RegisteredBy,
): { record: WithHealth } | { conflict: DomainConflict } {
  const all = latestRegistrations();
  const { connectorId, system, dataDomains } = manifest;
  const conflict = conflictOf(
    connectorId,
    system,
    dataDomains.map(({ id }) => id),
  );
  if (conflict) return { conflict };
  // Registering again replaces the manifest as a whole, so a domain left out of it is gone,
  // whereas `report` only adds. The first registration's time and actor stay, and so does the
  // report count.
  const before = all.find((one) => one.connectorId === connectorId);
  const now = new Date().toISOString();
  const record: ConnectorRegistration = {
    ...manifest,
    registeredAt: before?.registeredAt ?? now,
    updatedAt: now,
    lastSeenAt: now,
    registeredBy: before?.registeredBy ?? actor,
    reportCount: before?.reportCount ?? 0,
  };
  keep([...all.filter((one) => one !== before), record]);
  return { record: withHealth(record) };
}

/** A heartbeat, which may add to what was declared. */
export function report(
  connectorId: string,
  payload: Record<string, unknown>,
): { record: WithHealth } | { conflict: DomainConflict } | { notFound: true } {
  const all = latestRegistrations();
  const before = all.find((one) => one.connectorId === connectorId);
  if (!before) return { notFound: true };
  // Entries without an id are dropped silently; they do not make the report fail.
  const domains = recordsIn(payload.dataDomains).filter(({ id }) => id) as unknown as DataDomain[];
  // All domains are checked before anything is stored, so one taken domain leaves the registration
  // untouched, its `lastSeenAt` included.
  for (const { id } of domains) {
    const conflict = conflictOf(connectorId, before.system, [id]);
    if (conflict) return { conflict };
  }
  const devices = recordsIn(payload.devices).filter(({ deviceType }) => deviceType);
  // A missing interval becomes `NaN`, and `NaN > 0` is false just as for zero or a negative
  // number, so the earlier `health` stays in the record below.
  const intervalSec = isRecord(payload.health) ? numberOf(payload.health.intervalSec) : Number.NaN;
  const record: ConnectorRegistration = {
    ...before,
    dataDomains: merged(before.dataDomains, domains, 'id'),
    devices: merged(before.devices, devices as unknown as ConnectorManifest['devices'], 'deviceType'),
    ...(intervalSec > 0 && { health: { ...before.health, intervalSec } }),
    lastSeenAt: new Date().toISOString(),
    reportCount: before.reportCount + 1,
  };
  keep(all.map((one) => (one === before ? record : one)));
  return { record: withHealth(record) };
}

export function list(system = ''): WithHealth[] {
  return registrations()
    .filter((one) => !system || one.system === system)
    .map((one) => withHealth(one));
}

export function getOne(connectorId: string): WithHealth | null {
  const found = registrations().find((one) => one.connectorId === connectorId);
  return found ? withHealth(found) : null;
}

export function healthOf(registration: ConnectorRegistration, now = Date.now()): HeartbeatHealth {
  const { lastSeenAt = null } = registration;
  const limitSec = unhealthyAfterSec(registration);
  // A missing or unreadable time parses to `NaN`, which gives `unknown` with no age instead of a
  // false `unhealthy`.
  const seen = Date.parse(lastSeenAt ?? '');
  if (Number.isNaN(seen)) return { status: 'unknown', ageSec: null, limitSec, lastSeenAt };
  // The age is rounded before it is compared: 60.4 seconds count as 60 and still pass a limit of
  // 60.
  const ageSec = Math.round((now - seen) / 1000);
  return { status: ageSec <= limitSec ? 'healthy' : 'unhealthy', ageSec, limitSec, lastSeenAt };
}

export function unhealthyAfterSec({ health }: Pick<ConnectorRegistration, 'health'>): number {
  // An interval of 20 gives 80 seconds, and 5 gives 20, raised to 30. `||` also replaces an
  // interval of 0 or `NaN` with the usual 15, which gives 60.
  return Math.max(4 * (numberOf(health?.intervalSec) || USUAL_INTERVAL_SEC), 30);
}

/** What the connectors declare, for the catalogue. It counts as connected only once somebody has verified it. */
export function catalogNodes(now = Date.now()): DeclaredNode[] {
  return registrations().map((one) => {
    const { connectorId, system, version, protocol, devices, dataDomains } = one;
    const health = healthOf(one, now);
    const { status, ageSec, limitSec } = health;
    // The defaults are filled in for the catalogue only, and the stored declaration stays as it
    // was sent. Domains are not declared per device type, so each type below gets the whole list.
    const domains = dataDomains.map(({ id, title, access, sensitivity }) => ({
      id,
      title: title || id,
      access: access || 'read',
      sensitivity: sensitivity || 'P2',
    }));
    return {
      connectorId,
      system,
      systemName: system,
      version,
      protocol,
      state: 'declared',
      source: 'connector',
      deviceTypes: devices.map(({ deviceType, deviceCodePattern = null }) => ({
        deviceType,
        deviceCodePattern,
        dataDomains: domains,
      })),
      domainCount: domains.length,
      health,
      reason:
        status === 'healthy'
          ? '已登记，等待 24h 连通验证'
          : `心跳停滞 ${ageSec}s（阈值 ${limitSec}s），节点保留但标记不健康`,
    };
  });
}

function registrations(): ConnectorRegistration[] {
  const file = path.resolve(process.env.CONNECTOR_DIR || installPath('var', 'connectors'), 'registry.json');
  // A change of the file's content goes unnoticed here; a reader who needs the newest state must
  // call `invalidate` first.
  if (known?.file !== file) {
    // The version is taken before the content. If another process writes in between, the old
    // version stands beside new content and costs one needless reload; the other way round, the
    // change would be missed.
    const version = fileVersion(file);
    const found = recordsIn(asRecord(readJson<unknown>(file, null)).connectors);
    known = { file, version, connectors: found.filter(isRegistration) };
  }
  return known.connectors;
}

/** A change begins with what another process has written meanwhile, and so keeps it. */
function latestRegistrations(): ConnectorRegistration[] {
  if (known && fileVersion(known.file) !== known.version) invalidate();
  return registrations();
}

/**
 * The functions here call `map` on both lists without asking, so an entry lacking either must not
 * get into memory.
 */
function isRegistration(found: unknown): found is ConnectorRegistration {
  const { connectorId, dataDomains, devices } = asRecord(found);
  return Boolean(connectorId) && Array.isArray(dataDomains) && Array.isArray(devices);
}

/** It holds from now on, even if the disk refuses it. */
function keep(connectors: ConnectorRegistration[]): void {
  // Both callers have just gone through `latestRegistrations`, which fills `known`.
  const { file } = known!;
  known = { ...known!, connectors };
  replaceJson(file, { connectors }, { check: isRecord });
  // Without the new version, the next change would take this process's own write for a foreign one
  // and read the file again.
  known.version = fileVersion(file);
}

function conflictOf(connectorId: string, system: string, domains: string[]): DomainConflict | null {
  for (const other of registrations()) {
    // A connector never conflicts with itself, so it can declare its own domains again, and the
    // same id may exist in different systems.
    if (other.connectorId === connectorId || other.system !== system) continue;
    const taken = other.dataDomains.map(({ id }) => id).filter((id) => domains.includes(id));
    if (taken.length > 0) {
      return { reason: 'duplicate_domain', existingConnector: other.connectorId, domains: taken };
    }
  }
  return null;
}

/** Known entries take over what is told anew; the others follow them. */
function merged<T extends object>(known: T[], told: T[], key: keyof T): T[] {
  // A `Map` keeps a key's place when its value is set again, so known entries keep their order.
  // Fields that are not told anew survive: `access` stays when only a `title` comes.
  const entries = new Map(known.map((entry) => [entry[key], entry]));
  for (const entry of told) entries.set(entry[key], { ...entries.get(entry[key]), ...entry });
  return [...entries.values()];
}

function withHealth(registration: ConnectorRegistration): WithHealth {
  // The computed health is spread last, so a `status` or `ageSec` that a connector sent in its
  // manifest cannot displace it.
  return { ...registration, health: { ...registration.health, ...healthOf(registration) } };
}
